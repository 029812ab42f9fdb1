import { textOf } from "../../json.ts";
import { type BrowserActionHandlers, onPage } from "../action-handler.ts";
import type { ElementTarget, PageKit } from "../page/page-kit.ts";
import { targetOf } from "../page-hand.ts";
import { failed, said } from "../tool-result.ts";

const maxWaitS = 30;
const pollMs = 250;

/** What lies around a page: its questions, its time, and how it stands. */
export const hostHandlers: BrowserActionHandlers = {
  dialog: onPage(async (hand, input) => {
    const { accept } = input;
    const { answerQuestion, question } = hand.facet("host");
    if (typeof accept !== "boolean") {
      const asked = await question(hand.context);
      if (!asked.ok || !asked.value) return said("The page asks nothing.");
      return said((await hand.dialogIsOpen(asked.value)).message);
    }
    await hand.statusOnKnownSite();
    const answered = await answerQuestion(hand.context, { accept, text: textOf(input.text) });
    if (!answered.ok) return failed(answered.code, answered.message);
    if (!answered.value) return said("The page asks nothing. Go on with what you were doing.");
    if (accept && answered.value.type === "sign-in") {
      return said((await hand.dialogIsOpen(answered.value)).message);
    }
    const answer = accept ? "Agreed to" : "Declined";
    return said(`${answer} "${answered.value.text}". The page goes on.`);
  }),

  wait: onPage(async (hand, input) => {
    const target = targetOf(input);
    const { readChallenge } = hand.context;
    const given = typeof input.seconds === "number" ? input.seconds : undefined;
    const seconds = Math.min(
      Math.max(given ?? (target || input.forChallenge ? 10 : 2), 0),
      maxWaitS,
    );
    const end = Date.now() + seconds * 1000;
    const isThere = async () => {
      if (input.forChallenge) return !readChallenge?.();
      if (!target) return false;
      return (await hand.runInFrames(isShownHere, target)).some(({ value }) => value);
    };
    let hasCome = await isThere();
    while (!hasCome && Date.now() < end) {
      await hand.pause(Math.min(pollMs, Math.max(0, end - Date.now())));
      hasCome = await isThere();
    }
    const place = hand.tell(await hand.status());
    if (hasCome) return said(`It is there. The page is ${place}`);
    if (input.forChallenge) {
      return failed(
        "failed",
        "The site still checks its visitor. Ask the user to answer it in the tab.",
      );
    }
    if (target)
      return failed(
        "browser_element_not_found",
        `It has not come in ${seconds} s. The page is ${place}`,
      );
    return said(`Waited ${seconds} s. The page is ${place}`);
  }),

  status: onPage(async (hand) => {
    const state = hand.context.readChallenge?.();
    const check = state
      ? `The site checks its visitor: "${state}" Ask the user to do that in the tab, and "wait" with {"forChallenge": true}.`
      : "The site asks for no verification.";
    return said(`${hand.tell(await hand.status())}\n${check}`);
  }),
};

function isShownHere({ find, isShown }: PageKit, target: ElementTarget): boolean {
  const element = find(target);
  return element !== null && isShown(element);
}
