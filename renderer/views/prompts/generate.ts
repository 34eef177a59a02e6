import { useRouter } from 'vue-router';
import { useHandoffStore } from '#shell/stores/handoff';

/** Opens "AI 生图" with a prompt. Without a size or pictures it keeps those that it has. */
export function useGenerate() {
  const router = useRouter();
  const handoff = useHandoffStore();

  return (prompt: string, size: string | undefined, pictures: string[]) => {
    handoff.set('imageGen', {
      prompt,
      presetSize: size || undefined,
      refImages: pictures.length ? pictures : undefined,
    });
    void router.push('/image-gen');
  };
}
