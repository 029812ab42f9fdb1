import type { WebContents } from "#platform/desktop/contract.ts";

/** Knows on which pages a user is signed in; some entries of the menu are for them alone. */
export class SignedInPages {
  private readonly pages = new Map<WebContents, boolean>();
  private hadAny = false;

  constructor(private readonly onChange: () => void) {}

  get hasAny(): boolean {
    return [...this.pages.values()].includes(true);
  }

  has(page: WebContents): boolean {
    return this.pages.get(page) === true;
  }

  note(page: WebContents, isLoggedIn: boolean) {
    if (!this.pages.has(page)) this.watch(page);
    this.pages.set(page, isLoggedIn);
    this.tellChange();
  }

  /** A page that loads anew reports again. One that only changes its address does not. */
  private watch(page: WebContents) {
    page.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
      if (!isMainFrame || isSameDocument) return;
      this.pages.set(page, false);
      this.tellChange();
    });
    page.on("destroyed", () => {
      this.pages.delete(page);
      this.tellChange();
    });
  }

  private tellChange() {
    if (this.hasAny === this.hadAny) return;
    this.hadAny = this.hasAny;
    this.onChange();
  }
}
