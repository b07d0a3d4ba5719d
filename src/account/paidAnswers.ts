import { createStore, useStore } from "zustand";

interface PaidAnswer<Answer> {
  isAwaited: boolean;
  /** The last one. */
  answer: Answer | null;
}

const NOT_ASKED = { isAwaited: false, answer: null };

/**
 * Answers that cost something, by their questions. They belong to the whole page: an operator who
 * looks elsewhere meanwhile neither loses one nor pays for it twice.
 */
export function createPaidAnswers<Answer>() {
  const store = createStore<Readonly<Record<string, PaidAnswer<Answer>>>>()(() => ({}));
  return {
    usePaidAnswer(question: string): PaidAnswer<Answer> {
      return useStore(store, (answers) => answers[question] ?? NOT_ASKED);
    },
    /** Does nothing while the same question is under way. `call` never fails. */
    async ask(question: string, call: () => Promise<Answer>): Promise<Answer | undefined> {
      const { isAwaited, answer: last } = store.getState()[question] ?? NOT_ASKED;
      if (isAwaited) return undefined;
      store.setState({ [question]: { isAwaited: true, answer: last } });
      const answer = await call();
      store.setState({ [question]: { isAwaited: false, answer } });
      return answer;
    },
  };
}
