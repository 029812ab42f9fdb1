import { t } from "@lingui/core/macro";
import type { DesktopTabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { PlaceholderTab } from "../../browser/placeholders/tab.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { LiveSessionRecord } from "../panel/actions/session-actions.ts";
import type { DesktopTab } from "./desktop-tab.ts";
import type { LiveSessionStream } from "./live-session-stream.ts";

/** One place in which a screen is drawn. */
export interface LiveSessionView {
  readonly stream: LiveSessionStream;
  /** Whether the user sees it. A new one is seen. */
  setVisible(isVisible: boolean): void;
  close(): void;
}

interface OpenStream {
  stream: LiveSessionStream;
  /** With whether each is seen. */
  views: Map<LiveSessionView, boolean>;
}

/** Starts, opens and ends live sessions, and holds the streams of those that are drawn. */
export class LiveSessionStore implements RuntimeModule {
  private readonly streams = new Map<string, OpenStream>();

  constructor(protected readonly runtime: AppRuntime) {}

  init() {}

  close() {
    for (const { stream } of this.streams.values()) stream.close();
    this.streams.clear();
  }

  /** All views of one address share a stream, which ends with the last of them. A viewer brings its code along. */
  openView(Stream: typeof LiveSessionStream, url: string): LiveSessionView {
    const open = this.streams.get(url) ?? this.openStream(Stream, url);
    const { stream, views } = open;
    const tell = () => stream.setVisible([...views.values()].includes(true));
    const view: LiveSessionView = {
      stream,
      setVisible: (isVisible) => {
        if (views.has(view)) views.set(view, isVisible);
        tell();
      },
      close: () => {
        views.delete(view);
        tell();
        if (views.size > 0 || this.streams.get(url) !== open) return;
        this.streams.delete(url);
        stream.close();
      },
    };
    views.set(view, true);
    tell();
    return view;
  }

  /** Null while another one is being made there. Fails when the service refuses. */
  async startSession(computerId: string): Promise<LiveSessionRecord | null> {
    const { actions } = await this.runtime.computerSettings.openPanel();
    return actions.sessions.createLiveSession(computerId);
  }

  /** Waits until its stream can be opened. Fails when the session is gone, or takes too long. */
  async findSession(computerId: string, sessionId: string): Promise<LiveSessionRecord | null> {
    const { actions } = await this.runtime.computerSettings.openPanel();
    return actions.sessions.waitForLiveSession(computerId, sessionId);
  }

  async endSession(computerId: string, sessionId: string): Promise<void> {
    const { actions } = await this.runtime.computerSettings.openPanel();
    await actions.sessions.endLiveSession(computerId, sessionId);
  }

  async openSession(computerId: string, sessionId: string): Promise<void> {
    const { canControlLocalComputer, computer, computerSettings, panes, toast } = this.runtime;
    // A browser has no tabs for them.
    if (!canControlLocalComputer) return this.runtime.openDownloadApp("desktop-only");
    if (computerId === computer.deviceComputerId) {
      toast.error(t`You can't view this computer's live session from itself.`);
      return;
    }
    const session = await this.findSession(computerId, sessionId).catch(() => null);
    if (!session) return;
    const { url, protocol } = session;
    const computerLabel = computerSettings.computerLabelMap.get(computerId) ?? t`Computer`;
    panes.navigation.openResource({
      config: { type: "desktop", sessionId, computerId, computerLabel, url, protocol },
    });
  }

  createTab(id: string, config: DesktopTabConfig): DesktopTab {
    // It only names what it points to.
    return new PlaceholderTab(id, config) as unknown as DesktopTab;
  }

  private openStream(Stream: typeof LiveSessionStream, url: string): OpenStream {
    const createSocket = (address: string) => this.runtime.createLiveSessionSocket(address);
    const open = { stream: new Stream(url, createSocket), views: new Map() };
    this.streams.set(url, open);
    return open;
  }
}
