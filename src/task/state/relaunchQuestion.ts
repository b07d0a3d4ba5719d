import { createQuestions } from "../../lib/questions.js";

interface Relaunch {
  /** The task that the agents already have. */
  taskId: string;
  /** Their names, as part of a sentence. */
  agents: string;
  /** The new task begins without its work. */
  isUnmerged: boolean;
}

/** Asked before all agents of a project get a second task, which costs another run of each. */
export const relaunchQuestions = createQuestions<Relaunch, boolean>();
