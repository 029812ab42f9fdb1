export class RuntimeUtils {
  async writeToClipboard(_text: string): Promise<void> {}

  openUrl(_url: string) {}

  openSystemBrowser(url: string) {
    this.openUrl(url);
  }

  isOnline(): boolean {
    return true;
  }
}
