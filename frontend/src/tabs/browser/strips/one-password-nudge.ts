import { action, observable } from "mobx";
import { safeLocalStorage } from "#shared/runtime/ground/storage/page-storage.ts";

const dismissedKey = "tovane.onepassword-nudge.dismissed";
/** What the shell has said last, so that a start need not wait for it. */
const shouldKey = "tovane.onepassword-nudge.should";

/** Whether to tell the user how 1Password comes to trust this program. Who has dismissed that reads it in no tab. */
export class OnePasswordNudge {
  @observable accessor isShown = safeLocalStorage.get(shouldKey) === "1";

  async check(): Promise<void> {
    const probe = window.tovane?.extensions?.probeOnePasswordNudge;
    const answer = this.isDismissed ? null : await probe?.().catch(() => null);
    if (this.isDismissed) this.setShown(false);
    else if (answer) this.setShown(answer.shouldNudge);
  }

  dismiss() {
    safeLocalStorage.set(dismissedKey, "1");
    this.setShown(false);
  }

  private get isDismissed(): boolean {
    return safeLocalStorage.get(dismissedKey) === "1";
  }

  @action private setShown(isShown: boolean) {
    safeLocalStorage.set(shouldKey, isShown ? "1" : "0");
    this.isShown = isShown;
  }
}
