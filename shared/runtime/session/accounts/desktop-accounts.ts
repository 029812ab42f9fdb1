import { AccountsStore } from "./accounts-store.ts";

/** The accounts of the desktop program: the shell keeps them. */
export class DesktopAccounts extends AccountsStore {
  constructor() {
    super(() => window.tovane?.accounts);
  }
}
