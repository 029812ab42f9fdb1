/*
 * Carries out the agent's requests for a picture, a PDF or the value of a script, and turns each
 * outcome into a tool result. Pictures and PDFs are taken through the engine's capture facet
 * inside whileCovered, which has the secrets in the page's frames covered first and uncovered
 * afterwards. A script's answer comes back as JSON text instead, so secrets are taken out of that
 * text before it is shown. A script aimed at an element or frame needs two calls in order:
 * holdElement leaves the element on the frame's global object, then the script picks it up by
 * name.
 */
import { isRecord, textOf } from "../../json.ts";
import type { PageScript } from "../../types/browser-engine.ts";
import type { ToolResultFile } from "../../types/realtime.ts";
import { type BrowserActionHandlers, onPage, reading } from "../action-handler.ts";
import type { PageKit } from "../page/page-kit.ts";
import { runCode } from "../page/run-code.ts";
import { coverSecrets } from "../page/secrets.ts";
import { type PageHand, targetOf } from "../page-hand.ts";
import { BrowserToolError, failed, said } from "../tool-result.ts";

/**
 * Counted in string length, not bytes; a result of exactly this length still passes.
 */
export const EVAL_RESULT_MAX_CHARS = 2_000_000;
/** What a model still reads. */
const shownChars = 30_000;
const pdfLimitMs = 60_000;

export type EvalTarget = { type: "page" } | { type: "element" | "frame"; ref: string };

/** Anything that names no element or frame means the page. */
export function parseEvalTarget(target: unknown): EvalTarget {
  // A target that is no object leaves both undefined and so ends as the page.
  const { type, ref } = isRecord(target) ? target : {};
  if (type !== "element" && type !== "frame") return { type: "page" };
  if (typeof ref !== "string" || !ref) throw new Error("target.ref is required");
  return { type, ref };
}

export const captureHandlers: BrowserActionHandlers = {
  screenshot: reading(async (hand, input) => {
    const target = targetOf(input);
    const element = target && (await hand.locate(target));
    // With no target the part stays empty, which asks for the whole page.
    const part = element ? { rect: element.rect, frameId: element.frameId } : {};
    const { screenshot } = hand.facet("capture");
    const { bytes, width, height } = await whileCovered(hand, () =>
      hand.ask(() => screenshot(hand.context, part)),
    );
    const data = bytes.__tovaneRpcBytes;
    if (!width || !height) {
      return failed("failed", 'The page has not been drawn yet. "wait" a moment, and try again.');
    }
    const image = { data, ext: "png", mimeType: "image/png", name: "browser-screenshot" };
    const file: ToolResultFile = { ...image, fileType: "image", width, height };
    return said(`A picture of ${element?.name ?? "the page"}, ${width} × ${height}`, {
      files: [file],
    });
  }),

  pdf: onPage(async (hand, input) => {
    const { pdf } = hand.facet("capture");
    const landscape = input.landscape === true;
    const { bytes } = await whileCovered(hand, () =>
      hand.ask(() => pdf(hand.context, { landscape }), pdfLimitMs),
    );
    const data = bytes.__tovaneRpcBytes;
    // Four base64 characters carry three bytes once the padding is off: "QUI=" leaves 3
    // characters, and 9 / 4 rounds down to 2 bytes.
    const sizeBytes = Math.floor((data.replace(/=+$/, "").length * 3) / 4);
    const document = { data, ext: "pdf", mimeType: "application/pdf", name: "browser-page" };
    const file: ToolResultFile = { ...document, fileType: "pdf", sizeBytes };
    return said("Browser PDF exported", { row: { format: "pdf", sizeBytes }, files: [file] });
  }),

  eval: onPage(async (hand, input) => {
    const code = textOf(input.script) ?? textOf(input.code) ?? textOf(input.expression);
    if (!code?.trim())
      return failed("failed", 'Give the JavaScript as "script". Its value is the answer.');
    const target = parseEvalTarget(input.target);
    await hand.status();
    const frameId = target.type === "page" ? undefined : hand.frameOf(target.ref);
    const json = await evaluate(hand, code, target, frameId);
    if (json.length > EVAL_RESULT_MAX_CHARS)
      throw new BrowserToolError("browser_resource_limit", "Eval result exceeds size limit");
    // Secrets go before the cut, since one that straddled it would no longer be whole to be found.
    // A text of 30,500 characters then shows 30,000 and reports 500 more.
    const shown = await hand.withoutSecrets(json);
    const rest = shown.length - shownChars;
    return said(
      rest > 0 ? `${shown.slice(0, shownChars)}\n… ${rest} more characters. Return less.` : shown,
    );
  }),
};

/** Among the scripts of the site where its own document is meant, and beside them elsewhere. */
async function evaluate(
  hand: PageHand,
  code: string,
  target: EvalTarget,
  frameId: string | undefined,
): Promise<string> {
  // runCode travels as source text, so __name is defined beside it in case that text calls it. The
  // code is quoted as a string, while element is put in bare, as an expression.
  const scriptWith = (element: string) =>
    `(() => { const __name = (named) => named; return (${runCode})(${JSON.stringify(code)}, ${element}) })()`;
  const run = (input: PageScript) =>
    hand.ask(() => hand.page.runScript(hand.context, { ...input, acts: true }));
  if (target.type === "page") {
    return String(await run({ script: scriptWith("undefined"), world: "page" }));
  }
  const ref = target.type === "element" ? target.ref : null;
  // Must run in the same frame as the script and before it; false means the ref no longer finds
  // anything.
  if (await hand.run(holdElement, ref, frameId))
    return String(await run({ script: scriptWith("evalElement"), frameId }));
  throw new BrowserToolError(
    "browser_ref_stale",
    `There is no element "${target.ref}" any more. Take a "snapshot".`,
  );
}

/** The element for the script that comes next. */
function holdElement({ find }: PageKit, ref: string | null): boolean {
  const element = ref === null ? document.documentElement : find({ ref });
  // Set even when null, so an element from an earlier call is not left behind.
  Object.assign(globalThis, { evalElement: element });
  return element !== null;
}

async function whileCovered<Result>(hand: PageHand, take: () => Promise<Result>): Promise<Result> {
  // Outside the try: if covering fails, nothing is taken.
  const covered = await hand.runInFrames(coverSecrets, true);
  try {
    return await take();
  } finally {
    // A failure to uncover is swallowed, or it would replace the result or the error of take.
    if (covered.some(({ value }) => value))
      await hand.runInFrames(coverSecrets, false).catch(() => {});
  }
}
