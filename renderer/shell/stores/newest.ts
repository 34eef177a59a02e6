import { ref } from 'vue';

/** Requests for one thing. Where they overlap, the answer, the failure and the loading mark are the newest one's. */
export function useNewest() {
  const loading = ref(false);
  let newest = 0;

  /** Answers whether `take` was given the answer. Without `fail`, any failure rises to the caller. */
  async function run<Answer>(
    asked: Promise<Answer>,
    take: (answer: Answer) => unknown,
    fail?: (error: unknown) => void,
  ) {
    const request = ++newest;
    loading.value = true;
    try {
      const answer = await asked;
      if (request !== newest) return false;
      take(answer);
      return true;
    } catch (error) {
      if (!fail) throw error;
      if (request === newest) fail(error);
      return false;
    } finally {
      if (request === newest) loading.value = false;
    }
  }

  /** What is under way is not wanted any more. */
  function drop() {
    newest++;
    loading.value = false;
  }

  return { loading, run, drop };
}
