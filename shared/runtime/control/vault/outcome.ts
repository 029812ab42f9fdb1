import { failureText } from "../../ground/api/failure-text.ts";

/** What came of something that the user wants. The error is a sentence for them. */
export type Outcome<Value = void> = { ok: true; value: Value } | { ok: false; error: string };

export async function outcomeOf<Value>(run: () => Promise<Value>): Promise<Outcome<Value>> {
  try {
    return { ok: true, value: await run() };
  } catch (error) {
    return { ok: false, error: failureText(error) };
  }
}
