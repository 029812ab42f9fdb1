import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";
import type { KeptPage } from "../page-scripts/page-forms.ts";

/** The form that the user has come to may have a lot to read first. */
const offerMs = 20_000;

/** Offers what was typed into a page of a tab, where only its user can say that it still belongs there. */
export class TextOffers {
  /** By address, whether the text that was left there is still offered. */
  private readonly left = new Map<string, boolean>();

  constructor(
    private readonly runtime: Pick<AppRuntime, "toast">,
    private readonly putIn: (kept: KeptPage) => void,
  ) {}

  /** `user` is named where somebody else has signed in there since, or the same person by another name. */
  show(kept: KeptPage, user?: string) {
    // A form may lead to its own address, where only the next document tells that it was sent.
    if (kept.isLeft && this.left.get(kept.url) === false) return;
    if (kept.isLeft) this.left.set(kept.url, true);
    this.runtime.toast.custom({
      message: user
        ? t`What ${user} had typed into this page is still there`
        : t`What you had typed into this page is still there`,
      duration: offerMs,
      actions: [{ id: "put-in", label: t`Put it in`, onClick: () => this.putIn(kept) }],
    });
  }

  /** Another text was left at that address. */
  renew(url: string) {
    this.left.delete(url);
  }

  /** Answers whether the text that was left there has been offered until now. */
  end(url: string): boolean {
    if (!this.left.get(url)) return false;
    this.left.set(url, false);
    return true;
  }
}
