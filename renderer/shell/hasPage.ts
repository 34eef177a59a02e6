import { useRouter } from 'vue-router';

/** Tells whether an address has a real page yet. Controls that lead to pages of other areas show themselves only then. */
export function useHasPage(): (path: string) => boolean {
  const router = useRouter();
  return (path) => Boolean(router.resolve(path).meta.hasPage);
}
