export class RuntimeUtils {
  async writeToClipboard(_text: string): Promise<void> {}

  /** False when it was kept from opening. */
  openUrl(_url: string): boolean {
    return true;
  }

  openSystemBrowser(url: string): boolean {
    return this.openUrl(url);
  }

  isOnline(): boolean {
    return true;
  }
}
