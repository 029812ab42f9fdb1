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

  /** A page that has loaded anew reports again. One whose link leads out of the window stays as it is. */
  private watch(page: WebContents) {
    page.on("did-navigate", () => {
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
