import { useEffect, useState } from "react";
import { createStore, useStore } from "zustand";

type Host<Request, Answer> = (request: Request) => Promise<Answer>;

/**
 * Lets code outside of components ask the operator. `ask` gives undefined while no component can
 * show the question. There is only one host; a later one replaces it.
 */
export function createQuestions<Request, Answer>() {
  let current: Host<Request, Answer> | undefined;
  const asked = createStore<readonly Request[]>()(() => []);
  return {
    ask(request: Request): Promise<Answer> | undefined {
      const answer = current?.(request);
      if (!answer) return undefined;
      asked.setState((others) => [...others, request], true);
      return answer.finally(() =>
        asked.setState((all) => all.filter((each) => each !== request), true),
      );
    },
    /** What waits for an answer, so that it hasn't begun yet. */
    useAsked: (): readonly Request[] => useStore(asked),
    register(host: Host<Request, Answer>): () => void {
      current = host;
      return () => {
        if (current === host) current = undefined;
      };
    },
  };
}

interface Question<Request, Answer> {
  number: number;
  request: Request;
  answer: (answer: Answer) => void;
}

/**
 * The question to show now, for the component that shows them one after the other. Those that are
 * open when it goes get `whenGone` as their answer.
 */
export function useQuestions<Request, Answer>(
  register: (host: Host<Request, Answer>) => () => void,
  whenGone: NoInfer<Answer>,
): Question<Request, Answer> | undefined {
  const [questions, setQuestions] = useState<readonly Question<Request, Answer>[]>([]);
  useEffect(() => {
    const asked: Question<Request, Answer>[] = [];
    const unregister = register(
      (request) =>
        new Promise((resolve) => {
          const answer = (given: Answer) => {
            resolve(given);
            setQuestions((waiting) => waiting.filter((each) => each !== question));
          };
          const question = { number: asked.length, request, answer };
          asked.push(question);
          setQuestions((waiting) => [...waiting, question]);
        }),
    );
    return () => {
      unregister();
      for (const { answer } of asked) answer(whenGone);
    };
  }, [register, whenGone]);
  return questions[0];
}
