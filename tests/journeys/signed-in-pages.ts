import type { Page } from "playwright-core";
import type { TestAccount } from "../helpers/page/sign-in.ts";
import { editorOf, emptyThread, messageBox, openMainThread } from "../helpers/page/thread-pane.ts";
import type { UsedProfiles } from "./used-profiles.ts";

interface SignedInPage {
  page: Page;
  /** With the space that is open. */
  account: TestAccount;
  journeys: number;
  /** What its first journey met there. */
  firstLook: string;
  viewport: ReturnType<Page["viewportSize"]>;
}

/** By then the page has grown by what ended journeys leave in it. */
const maxJourneys = 12;

const lookOf = (page: Page) => page.locator("body").ariaSnapshot();

/** Hands journeys the page of an earlier one in a new space, which takes a sixth of the work of a sign-in. */
export class SignedInPages {
  private readonly idle: SignedInPage[] = [];
  private readonly taken = new Map<Page, SignedInPage>();

  constructor(private readonly profiles: UsedProfiles) {}

  async openPage(): Promise<Page> {
    const signedIn = this.idle.pop() ?? (await this.open());
    this.taken.set(signedIn.page, signedIn);
    return signedIn.page;
  }

  accountOf(page: Page): TestAccount {
    const signedIn = this.taken.get(page);
    if (!signedIn) throw new Error("No journey has this page");
    return signedIn.account;
  }

  /** Ends the page if a journey has failed there, or left what the next one would meet. */
  async giveBack(page: Page, hasFailed: boolean) {
    const signedIn = this.taken.get(page);
    this.taken.delete(page);
    const isReady =
      signedIn &&
      !hasFailed &&
      ++signedIn.journeys < maxJourneys &&
      !this.profiles.isSpent(page) &&
      (await this.prepare(signedIn).catch(() => false));
    if (isReady) this.idle.push(signedIn);
    else await this.profiles.giveBack(page, hasFailed);
  }

  private async open(): Promise<SignedInPage> {
    const page = await this.profiles.openPage();
    const account = await openMainThread(page);
    await editorOf(messageBox(page)).waitFor();
    const [firstLook, viewport] = [await lookOf(page), page.viewportSize()];
    return { page, account, journeys: 0, firstLook, viewport };
  }

  private async prepare(signedIn: SignedInPage): Promise<boolean> {
    const { page, firstLook, viewport } = signedIn;
    if (viewport) await page.setViewportSize(viewport);
    await page.mouse.move(0, 0);
    await page.keyboard.press("Escape");
    const spaceId = await page.evaluate(async () => {
      const toasts = document.querySelectorAll<HTMLElement>("[aria-label='Close toast']");
      for (const close of toasts) close.click();
      const { panes, space } = window.__TOVANE_RUNTIME__ ?? {};
      panes?.closeAppSurfaces();
      panes?.sidebarPins.tabs.select("chats");
      panes?.work.setVisible(false, { animate: false });
      return space?.createSpace("Home");
    });
    signedIn.account = { ...signedIn.account, spaceId: spaceId ?? "" };
    await emptyThread(page).waitFor();
    for (let looks = 0; looks < 20; looks++) {
      if ((await lookOf(page)) === firstLook) return true;
      await page.waitForTimeout(100);
    }
    return false;
  }
}
