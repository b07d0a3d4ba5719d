import { builtinEnvironments } from "vitest/runtime";

const { node } = builtinEnvironments;

/**
 * Closes the shared machine when its worker has no more journeys. Otherwise the application would
 * keep a processor busy while the other tests run.
 */
export default {
  ...node,
  async setup(...context: Parameters<typeof node.setup>) {
    const { teardown } = await node.setup(...context);
    return {
      async teardown(global: object) {
        await globalThis.machineOfWorker?.close();
        await teardown(global);
      },
    };
  },
};
