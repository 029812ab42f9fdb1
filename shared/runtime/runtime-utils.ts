export class RuntimeUtils {
  async writeToClipboard(_text: string): Promise<void> {}

  openUrl(_url: string) {}

  /** Whether a new window would open now. Browsers allow one only for some seconds after a press. */
  canOpenWindow(): boolean {
    return true;
  }

  openSystemBrowser(url: string) {
    this.openUrl(url);
  }

  isOnline(): boolean {
    return true;
  }
}
