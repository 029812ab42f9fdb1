import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";

/** "reload" when the service answers, but no longer has the file. */
export type MissingCodeRemedy = "connection" | "reload";

/** Code has not come; the message tells the user what helps. */
export class MissingCodeError extends Error {
  constructor(
    readonly remedy: MissingCodeRemedy,
    cause: unknown,
  ) {
    super(missingCodeText(remedy), { cause });
  }
}

/** Fetches code by `import()`, and finds out why it does not come. */
export async function fetchCode<Code>(load: () => Promise<Code>): Promise<Code> {
  try {
    return await load();
  } catch (error) {
    if (!(await canReachPages())) throw new MissingCodeError("connection", error);
  }
  // One lost request proves nothing. A second one means a newer release, which no longer has the files of
  // this page, or a browser that remembers the first answer.
  return load().catch((error) => {
    throw new MissingCodeError("reload", error);
  });
}

/** For what the user asks for: a toast tells when its code can't come, and the answer is null. */
export async function fetchCommandCode<Code>(
  { toast }: Pick<AppRuntime, "toast">,
  load: () => Promise<Code>,
): Promise<Code | null> {
  return fetchCode(load).catch((error: MissingCodeError) => {
    toast.error(error.message);
    return null;
  });
}

export function missingCodeText(remedy: MissingCodeRemedy): string {
  return remedy === "connection"
    ? t`This needs a network connection.`
    : t`This needs the newest version of the page.`;
}

async function canReachPages(): Promise<boolean> {
  try {
    return (await fetch("/", { method: "HEAD", cache: "no-store" })).ok;
  } catch {
    return false;
  }
}
