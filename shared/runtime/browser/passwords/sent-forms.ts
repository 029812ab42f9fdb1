import type { AutofillFieldType } from "../../../types/secret.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { lookForFieldScript } from "../page-scripts/fields-script.ts";
import type { FieldSight, SentForm } from "../page-scripts/watch-fields.ts";

const stepMs = 300;

/** Some pages show nothing between two forms for a moment. */
const stepsUntilSure = 2;

/** A form that still stands there by then was not sent. A server may take longer. */
const longestSteps = 200;

/** By which a form is known again. */
const leadingTypes: readonly AutofillFieldType[] = [
  "new-password",
  "password",
  "cc-number",
  "street",
];

/**
 * Resolves to whether what was sent has worked: its form is gone, and has not come back with the next page. One that has
 * changed a password may well be there again, empty.
 */
export async function hasFormWorked(
  { browser }: Pick<AppRuntime, "browser">,
  browserTabId: string,
  { document, values }: SentForm,
  signal: AbortSignal,
): Promise<boolean> {
  const type = leadingTypes.find((each) => values[each]);
  if (!type) return false;
  const script = lookForFieldScript(type);
  // Of an address, a server often hears only some steps later.
  const needsAnswer = type === "password" || type === "new-password";
  const isChange = values.password !== undefined && values["new-password"] !== undefined;
  const counts = { gone: 0, back: 0 };
  let isGone = false;
  for (let step = 0; step < longestSteps; step++) {
    await new Promise((resolve) => setTimeout(resolve, stepMs));
    const page = browser.viewTabs.get(browserTabId);
    if (signal.aborted || !page?.isLive) return false;
    const sight = page.failure ? null : await look(browser, browserTabId, script);
    const isNext = sight !== null && sight.document !== document;
    // A site may hide its form while it asks its server.
    const isOnItsWay = page.isLoading && !isNext;
    const isWaiting = isOnItsWay || (needsAnswer && sight?.isUnanswered);
    if (isOnItsWay) step = 0;
    else if (sight?.isError) return false;
    // What was refused comes back empty, too, but mostly as the answer itself.
    const isAnew = isChange && sight?.isEmpty && (!isNext || sight.isLedOn);
    const isThere = sight?.isSeen && !isAnew;
    isGone = sight !== null && !isThere;
    counts.gone = isGone && !isWaiting ? counts.gone + 1 : 0;
    counts.back = isThere && isNext ? counts.back + 1 : 0;
    if (counts.gone === stepsUntilSure) return !signal.aborted;
    if (counts.back === stepsUntilSure) return false;
  }
  // Some ask their server in a way of which the page tells nothing, as by a socket.
  return isGone && !signal.aborted;
}

/** Null for a page that is just coming. */
async function look(
  browser: AppRuntime["browser"],
  browserTabId: string,
  script: string,
): Promise<FieldSight | null> {
  const answer = await browser.executeJS(browserTabId, script).catch(() => null);
  return answer as FieldSight | null;
}
