/** Asks nothing, so its dialog never opens. */
export class FileTrackingPlaceholder {
  /**
   * The explicit `boolean` keeps the type from narrowing to the literal false, so callers can
   * still handle an open prompt.
   */
  readonly isPromptOpen: boolean = false;
  readonly isPromptBusy: boolean = false;
  readonly showPromptCancel: boolean = true;
  readonly promptTitle: string = "";
  readonly promptDescription: string = "";
  readonly promptPrimaryLabel: string = "";
  readonly promptCancelLabel: string = "";
  readonly promptSecondaryLabel: string = "";

  /**
   * Resolves at once, without anything having been confirmed.
   */
  async confirmPrompt(): Promise<void> {}

  closePrompt() {}

  async openApprovalSettings(): Promise<void> {}
}
