import { reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { type Disposer, Disposers } from "../../ground/stores/disposers.ts";
import type { SavePrompts } from "./save-prompts.ts";
import type { SentEntry } from "./sent-entry.ts";

/** Goes on with the offers that the page before this one has left, and leaves its own to the next. */
export function keepOffers({ session }: AppRuntime, prompts: SavePrompts): Disposer {
  const { getOffers, setOffers } = globalThis.window?.tovane?.browser ?? {};
  if (!getOffers || !setOffers) return () => {};
  const disposers = new Disposers();
  let isClosed = false;
  /** Whose the offers are. The next user may be there by the time they are left. */
  let userId = "";
  const keep = () => {
    userId = `${session.user?.id}`;
    setOffers({ userId, offers: prompts.all });
  };
  /** Where nothing is filled in, a password that nobody has seen waits for the next space. Its tab may not. */
  const leave = () => {
    const unseen = prompts.all.filter(({ entry }) => entry.isSuggested);
    setOffers({ userId, offers: unseen.map(({ entry }) => ({ tabId: null, entry })) });
  };
  const takeOver = async () => {
    const left = await getOffers();
    const offers = left?.userId === session.user?.id ? (left?.offers ?? []) : [];
    await Promise.all(offers.map(({ tabId, entry }) => prompts.offer(tabId, entry as SentEntry)));
    if (isClosed) return;
    disposers.add(
      reaction(() => prompts.all, keep, { fireImmediately: true }),
      leave,
    );
  };
  takeOver().catch(() => {});
  return () => {
    isClosed = true;
    disposers.dispose();
  };
}
