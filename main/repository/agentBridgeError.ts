/** A refusal of the workspace bridge: a whole sentence for the operator, and nothing else. */
export class AgentBridgeError extends Error {
  override readonly name: string = "AgentBridgeError";
}
