/*
 * Maps the name of each operation that works on an open tab to the engine call behind it. An entry
 * takes the engine, the context that says which tab is meant, and the input, then picks the part
 * of the engine it needs and returns what that answers. Status and the two captures differ: they
 * shape their answers here, since a tab may be missing and bytes must become text.
 */
import type { BrowserEngine, OperationContext } from "#platform/browser-engine/contract.ts";
import type { BrowserResult } from "#shared/types/browser-engine.ts";
import type {
  BrowserProcedure,
  BrowserProcedures,
  EncodedBytes,
} from "#shared/types/browser-procedures.ts";

/** The operations that the engine carries out alone, on a tab that is open. */
export type TabOperation = Exclude<
  BrowserProcedure,
  | `browser.product.${string}`
  | "browser.engine.lifecycle.create"
  | "browser.engine.lifecycle.list"
  | "browser.engine.page.setAudioMuted"
  | "browser.engine.operation.cancel"
>;

/**
 * Ties the input and answer of an entry to the declared types of its own name. NonNullable works
 * on types alone and nothing checks the input at run time, so entries that destructure it, such as
 * setZoom, throw when there is none.
 */
type Run<Name extends TabOperation> = (
  engine: BrowserEngine,
  context: OperationContext,
  input: NonNullable<BrowserProcedures[Name]["params"]["input"]>,
) => BrowserProcedures[Name]["answer"] | Promise<BrowserProcedures[Name]["answer"]>;

/**
 * The mapped type demands an entry for every name in TabOperation: a new procedure that is not
 * excluded above won't compile until it has one here.
 */
export const tabOperations: { [Name in TabOperation]: Run<Name> } = {
  "browser.engine.lifecycle.status": ({ getTabStatus }, { browserTabId }) => {
    // Taken off the engine by destructuring, this runs without the engine as its "this". It gives
    // the bare status, so the result around it is made here.
    const value = getTabStatus(browserTabId);
    return value ? { ok: true, value } : notOpen(browserTabId);
  },
  "browser.engine.lifecycle.show": ({ lifecycle }, context) => lifecycle.showTab(context),
  "browser.engine.lifecycle.hide": ({ lifecycle }, context) => lifecycle.hideTab(context),
  "browser.engine.lifecycle.focus": ({ lifecycle }, context) => lifecycle.focusTab(context),
  "browser.engine.lifecycle.discard": ({ lifecycle }, context) => lifecycle.discardTab(context),
  "browser.engine.lifecycle.destroy": ({ lifecycle }, context) => lifecycle.destroyTab(context),

  "browser.engine.navigation.navigate": ({ navigation }, context, input) =>
    navigation.navigate(context, { ...input, waitUntil: "commit" }),
  "browser.engine.navigation.back": ({ navigation }, context, input) =>
    navigation.back(context, input),
  "browser.engine.navigation.forward": ({ navigation }, context, input) =>
    navigation.forward(context, input),
  "browser.engine.navigation.reload": ({ navigation }, context, input) =>
    navigation.reload(context, input),
  "browser.engine.navigation.stop": ({ navigation }, context) => navigation.stop(context),

  "browser.engine.page.runScript": ({ page }, context, input) => page.runScript(context, input),
  "browser.engine.page.insertCss": ({ page }, context, { css }) => page.insertCss(context, css),
  "browser.engine.page.runInFrames": ({ page }, context, input) => page.runInFrames(context, input),
  "browser.engine.page.click": ({ page }, context, input) => page.click(context, input),
  "browser.engine.page.hover": ({ page }, context, input) => page.hover(context, input),
  "browser.engine.page.drag": ({ page }, context, input) => page.drag(context, input),
  "browser.engine.page.typeText": ({ page }, context, input) => page.typeText(context, input),
  "browser.engine.page.pressKeys": ({ page }, context, input) => page.pressKeys(context, input),
  "browser.engine.page.attachUpload": ({ page }, context, input) =>
    page.attachUpload(context, input),
  "browser.engine.page.interrupt": ({ page }, context) => page.interrupt(context),
  "browser.engine.page.editAction": ({ page }, context, { action }) =>
    page.editAction(context, action),
  "browser.engine.page.setZoom": ({ page }, context, { level }) => page.setZoom(context, level),
  "browser.engine.page.getZoom": ({ page }, context) => page.getZoom(context),
  "browser.engine.page.openDevTools": ({ page }, context) => page.openDevTools(context),
  "browser.engine.page.toggleDevTools": ({ page }, context) => page.toggleDevTools(context),
  "browser.engine.page.exitFullscreen": ({ page }, context) => page.exitFullscreen(context),
  "browser.engine.page.asksBeforeLeaving": ({ page }, context, input) =>
    page.asksBeforeLeaving(context, input),

  "browser.engine.capture.screenshot": async ({ capture }, context, input) => {
    const taken = await capture.screenshot(context, input);
    // A failure goes on as it stands, with its own code, for it has no value to encode.
    if (!taken.ok) return taken;
    // The image serves for its size alone, which is spread beside the encoded bytes.
    const { bytes, image } = taken.value;
    return { ok: true, value: { bytes: encodeRpcBytes(bytes), ...image.getSize() } };
  },
  "browser.engine.capture.pdf": async ({ capture }, context, paper) => {
    const printed = await capture.pdf(context, paper);
    if (!printed.ok) return printed;
    // Just the bytes go on, whatever else the value holds.
    return { ok: true, value: { bytes: encodeRpcBytes(printed.value.bytes) } };
  },

  "browser.engine.observe.console": ({ observe }, context) => observe.console(context),
  "browser.engine.observe.recordNetwork": ({ observe }, context) => observe.recordNetwork(context),
  "browser.engine.observe.readNetwork": ({ observe }, context) => observe.readNetwork(context),
  "browser.engine.host.question": ({ host }, context) => host.question(context),
  "browser.engine.host.answerQuestion": ({ host }, context, input) =>
    host.answerQuestion(context, input),

  "browser.engine.files.download": ({ files }, context, { url }) => files.download(context, url),

  "browser.engine.find.start": ({ find }, context, { query }) => find.start(context, query),
  "browser.engine.find.navigate": ({ find }, context, { forward }) =>
    find.navigate(context, forward),
  "browser.engine.find.clear": ({ find }, context) => find.clear(context),
};

/**
 * Has the shape of any other failed result, so a caller needs no special case for a tab that is
 * gone.
 */
export function notOpen(browserTabId: string): Extract<BrowserResult, { ok: false }> {
  const message = `Browser tab ${browserTabId} is not open`;
  return { ok: false, code: "tab_not_found", message };
}

/**
 * Turns raw bytes into text under a key that marks them as such: 1, 2, 3 becomes "AQID".
 * Buffer.from copies just the range that the array covers, not all of the memory beneath it, and
 * the text is about a third longer than the bytes.
 */
function encodeRpcBytes(bytes: Uint8Array): EncodedBytes {
  return { __tovaneRpcBytes: Buffer.from(bytes).toString("base64") };
}
