export class RuntimeUtils {
  async writeToClipboard(_text: string): Promise<void> {}

  openUrl(_url: string): void {}

  openSystemBrowser(url: string): void {
    this.openUrl(url);
  }

  isOnline(): boolean {
    return true;
  }
}
