import { createStore, useStore } from "zustand";

interface PaidAnswer<Answer> {
  isAwaited: boolean;
  /** The last answer. */
  answer: Answer | null;
}

const NOT_ASKED = { isAwaited: false, answer: null };

/**
 * Stores answers that cost money, by question. They are kept for the whole page, so that an
 * operator who leaves it neither loses an answer nor pays for it twice.
 */
export function createPaidAnswers<Answer>() {
  const store = createStore<Readonly<Record<string, PaidAnswer<Answer>>>>()(() => ({}));
  return {
    usePaidAnswer(question: string): PaidAnswer<Answer> {
      return useStore(store, (answers) => answers[question] ?? NOT_ASKED);
    },
    /** Does nothing while the same question is being answered. `call` must not reject. */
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
