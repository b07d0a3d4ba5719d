import type { Protocol } from "devtools-protocol";
import type { ProtocolSession } from "./protocol.js";

/** Evaluates an expression in a page, and waits if the result is a promise. */
export async function evaluate(session: ProtocolSession, expression: string): Promise<unknown> {
  return answerValue(
    await session.send("Runtime.evaluate", {
      expression,
      awaitPromise: true,
      returnByValue: true,
    }),
  );
}

/**
 * Calls a global function of a page. The values are passed as data and never become part of the
 * program text.
 */
export async function callInPage(
  session: ProtocolSession,
  name: string,
  ...values: unknown[]
): Promise<unknown> {
  const { result } = await session.send("Runtime.evaluate", { expression: name });
  return answerValue(
    await session.send("Runtime.callFunctionOn", {
      ...(result.objectId && { objectId: result.objectId }),
      functionDeclaration: "function (...values) { return this(...values); }",
      arguments: values.map((value) => ({ value })),
      awaitPromise: true,
      returnByValue: true,
    }),
  );
}

function answerValue(answer: Protocol.Runtime.EvaluateResponse): unknown {
  const { result, exceptionDetails } = answer;
  if (exceptionDetails) {
    throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  }
  return result.value;
}
