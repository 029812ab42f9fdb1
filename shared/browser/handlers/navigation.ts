import { textOf } from "../../json.ts";
import { holdsTypedText } from "../../types/browser-engine.ts";
import type { JsonRecord } from "../../types/chat.ts";
import { completeWebAddress } from "../../url/web-address.ts";
import { type BrowserActionHandlers, onPage } from "../action-handler.ts";
import type { EngineFacet } from "../engine-facade.ts";
import type { PageHand } from "../page-hand.ts";
import { BrowserToolError, type BrowserToolResult, failed, said } from "../tool-result.ts";

const awakeMs = 2000;

type Way = "back" | "forward" | "reload";

export const navigationHandlers: BrowserActionHandlers = {
  nav: onPage(async (hand, input) => {
    const url = completeWebAddress(textOf(input.url)?.trim() ?? "");
    if (!url)
      return failed("failed", 'Give a web address as "url", such as "https://example.com".');
    return lead(hand, input, "Opened", (navigation) => navigation.navigate(hand.context, { url }));
  }),
  back: move("back", "Went back to"),
  forward: move("forward", "Went forward to"),
  reload: move("reload", "Loaded anew:"),
};

function move(way: Way, done: string) {
  return onPage(async (hand, input) => {
    const { canGoBack, canGoForward, isPosted } = await hand.status();
    if (way === "back" && !canGoBack)
      return failed("failed", "There is no earlier page in this tab.");
    if (way === "forward" && !canGoForward)
      return failed("failed", "There is no later page in this tab.");
    if (way === "reload" && isPosted)
      return failed(
        "failed",
        'The page is what the site answered to a form. To load it again would send that form again, and may repeat an order or a payment. Open its address with "nav", or go back and send the form once more if that is wanted.',
      );
    return lead(hand, input, done, (navigation) =>
      navigation[way](hand.context, { discard: true }),
    );
  });
}

async function lead(
  hand: PageHand,
  input: JsonRecord,
  done: string,
  begin: (
    navigation: EngineFacet<"navigation">,
  ) => ReturnType<EngineFacet<"navigation">["navigate"]>,
): Promise<BrowserToolResult> {
  const { page } = hand;
  // From a page that stands still nothing leads on.
  await hand.run(isAwake, undefined, undefined, { limitMs: awakeMs }).catch(async (error) => {
    if (error instanceof BrowserToolError && error.code === "browser_page_busy")
      await page.interrupt(hand.context);
  });
  // The user may have written there.
  const asks =
    input.discard !== true && (await hand.ask(() => page.asksBeforeLeaving(hand.context)));
  if (asks) {
    return failed("failed", holdsTypedText);
  }
  await hand.ask(() => begin(hand.facet("navigation")), 60_000);
  return said(`${done} ${hand.tell(await hand.untilLoaded())}`);
}

function isAwake(): boolean {
  return true;
}
