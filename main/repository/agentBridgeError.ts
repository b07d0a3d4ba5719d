/** A refusal whose message is a whole sentence for the operator. */
export class AgentBridgeError extends Error {
  override readonly name: string = "AgentBridgeError";
}
