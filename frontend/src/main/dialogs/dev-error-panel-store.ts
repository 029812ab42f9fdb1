/*
 * Keeps the latest reported error and mirrors it into a single overlay panel with a fixed id. A
 * report opens that panel or, if an error is already held, updates it in place. The panel's
 * buttons come back as overlay events, which arrive only between init and close.
 */
import { action, observable, observableRef } from "mobx";
import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import { getOverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import { Timer } from "#shared/runtime/ground/stores/timer.ts";
import { toError } from "#shared/to-error.ts";
import { type OverlayEvent, PanelContentKey } from "#shared/types/overlay.ts";
import type { DevErrorFields } from "../../overlay/dialogs/dev-error.tsx";

const panelId = "dev-error-panel";
const copiedMs = 1500;

/** Shows a developer the latest error that nothing has caught. */
export class DevErrorPanelStore {
  @observableRef accessor current: DevErrorFields | null = null;
  @observable accessor copied = false;

  private readonly copiedTimer = new Timer();
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: Pick<AppRuntime, "copyToClipboard">) {}

  init() {
    this.disposers.add(getOverlayClient()?.onEvent((event) => this.onPanelEvent(event)) ?? null);
  }

  close() {
    this.disposers.dispose();
    this.dismiss();
  }

  @action report(error: unknown, place: Pick<DevErrorFields, "source" | "hint"> = {}) {
    const { name, message, stack } = toError(error);
    // Has to be read before forget clears the current error, or a second report would open the
    // panel again instead of updating it.
    const isOpen = this.current !== null;
    // Also stops the timer and clears the mark, so a new error does not start out as copied.
    this.forget();
    this.current = { title: name, message, stack, ...place, canReload: true };
    if (isOpen) return this.updatePanel();
    void getOverlayClient()?.openPanel({
      ...this.panel,
      contentKey: PanelContentKey.DevError,
      focusOnOpen: false,
      maxWidth: 640,
      pinTop: true,
    });
  }

  dismiss() {
    // With no error held there is no panel to close, so repeated calls do nothing.
    if (!this.current) return;
    this.forget();
    void getOverlayClient()?.closePanel(panelId, "request");
  }

  reload() {
    location.reload();
  }

  @action copyDetails() {
    if (!this.current) return;
    const { title, message, source, hint, stack = "" } = this.current;
    const head = [`${title}: ${message}`, source && `at ${source}`, hint && `(${hint})`];
    // The empty line is added after the filter, which would drop it. A TypeError "second" from
    // a.ts:1 without a hint gives "TypeError: second", "at a.ts:1", an empty line and the stack.
    this.runtime.copyToClipboard([...head.filter(Boolean), "", stack].join("\n"));
    this.setCopied(true);
    // Another copy starts the time anew: with copies at 0 and 1000 ms the mark goes at 2500 ms.
    this.copiedTimer.restart(copiedMs, () => this.setCopied(false));
  }

  private get panel() {
    const contentProps = { ...this.current, copied: this.copied };
    return { id: panelId, kind: "modal", contentProps } as const;
  }

  @action private setCopied(copied: boolean) {
    this.copied = copied;
    this.updatePanel();
  }

  private updatePanel() {
    void getOverlayClient()?.updatePanel(this.panel);
  }

  private onPanelEvent(event: OverlayEvent) {
    // The listener hears the events of other panels too, and some events name no panel.
    if (!("panelId" in event) || event.panelId !== panelId) return;
    // The panel is closing already, so only the state is cleared and no request to close is sent.
    if (event.type === "panel:close") this.forget();
    if (event.type !== "panel:action") return;
    if (event.action.type === "reload") this.reload();
    if (event.action.type === "dismiss") this.dismiss();
    if (event.action.type === "copy") this.copyDetails();
  }

  @action private forget() {
    this.current = null;
    this.copied = false;
    this.copiedTimer.stop();
  }
}
