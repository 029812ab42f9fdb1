import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import { buildHelpers } from "../../key-rule.ts";
import { createValueCodec } from "../../values.ts";

const codec = createValueCodec();
const encodeThis = `function () {
  ${buildHelpers};
  return (${createValueCodec})().encode(this);
}`;

/** The value of a script in a page; a promise's value counts as that of the script. */
export async function evaluateValue(
  session: DevToolsSession,
  expression: string,
  userGesture = false,
  uniqueContextId?: string,
): Promise<unknown> {
  const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
    expression,
    userGesture,
    uniqueContextId,
    awaitPromise: true,
  });
  if (exceptionDetails) {
    const { exception, text } = exceptionDetails;
    const [message = text] = (exception?.description ?? String(exception?.value)).split(
      "\n    at ",
    );
    throw new Error(message.replace(/^(Uncaught )?Error: /, ""));
  }
  const { objectId } = result;
  if (!objectId) return result.value;
  // Only the page itself can tell byte arrays from records.
  const { result: text } = await session.send("Runtime.callFunctionOn", {
    objectId,
    functionDeclaration: encodeThis,
    returnByValue: true,
  });
  session.tell("Runtime.releaseObject", { objectId });
  return codec.decode(text.value);
}
