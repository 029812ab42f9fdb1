import { join } from "node:path";
import type { IpcEvent } from "#platform/desktop/contract.ts";
import type {
  AmbientAction,
  AmbientLivePatch,
  AmbientSnapshot,
  AmbientVoiceKey,
} from "#shared/types/ambient.ts";
import type { AmbientPiece } from "#shared/types/ambient-page.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { AmbientWindow } from "./ambient-window.ts";
import { keyAddOns } from "./key-add-ons.ts";
import { VoiceKeyMonitor } from "./voice-key-monitor.ts";

const textShortcut = "Alt+T";

/**
 * Leads between the voice assistant's window and the pages of all others, each of which has an assistant of its own. The
 * one of the window used last is asked and shown, but for one that still listens.
 */
export class AmbientAssistant {
  private ambient: AmbientWindow | null = null;
  private readonly snapshots = new Map<ShellWindow, AmbientSnapshot>();
  /** Those whose assistant shows more than the way to it. */
  private readonly open = new Set<ShellWindow>();
  private listening: ShellWindow | null = null;
  /** Hears of the voice key until that is let go. */
  private called: ShellWindow | null = null;
  private readonly voiceKey: VoiceKeyMonitor;

  constructor(private readonly shell: Shell) {
    const { host, environment, registry, clock } = shell;
    const trace = join(host.app.getPath("userData"), "tovane-voice-key.log");
    this.voiceKey = new VoiceKeyMonitor(keyAddOns(shell), environment.platform, trace, clock);
    this.registerRoutes();
    const follow = ({ window }: ShellWindow) => window.on("focus", () => this.refresh());
    for (const shellWindow of registry.getAll()) follow(shellWindow);
    registry.onCreated(({ shellWindow }) => follow(shellWindow));
  }

  /** Once the last of the other windows has closed, or the program ends. */
  close() {
    this.voiceKey.stop();
    this.shell.host.system.unregisterShortcut(textShortcut);
    this.ambient?.close();
    this.ambient = null;
  }

  private get current(): ShellWindow | null {
    const { listening, snapshots } = this;
    const used = this.shell.registry.listByLastUse().filter((each) => snapshots.has(each));
    return used.find((each) => each === listening) ?? used[0] ?? null;
  }

  private registerRoutes() {
    const { calls } = this.shell;
    calls.registerWindowIpcOneWay<AmbientSnapshot>("ambient:pushSnapshot", (from, _, snapshot) => {
      if (!snapshot) return;
      if (!this.snapshots.has(from)) from.window.on("closed", () => this.forget(from));
      this.snapshots.set(from, snapshot);
      this.refresh();
    });
    calls.registerWindowIpcOneWay<AmbientLivePatch>("ambient:pushLive", (from, _, patch) => {
      if (patch && from === this.current) this.ambient?.showLive(patch);
    });
    calls.registerWindowIpcOneWay<boolean>("ambient:recording", (from, _, isRecording) => {
      // Behind other programs its page would hear nothing.
      from.window.page.setBackgroundThrottling(!isRecording);
      if (isRecording) this.listening = from;
      else if (this.listening === from) this.listening = null;
      this.refresh();
    });
    calls.registerWindowIpcOneWay<boolean>("ambient:open", (from, _, isOpen) => {
      if (isOpen) this.open.add(from);
      else this.open.delete(from);
      this.refresh();
    });

    // Signed out, nobody could be asked.
    calls.registerWindowIpcOneWay<boolean>("menu:setLoggedIn", (from, _, isLoggedIn) => {
      if (!isLoggedIn && this.snapshots.delete(from)) this.refresh();
    });

    const onPage = <Payload>(
      channel: string,
      act: (ambient: AmbientWindow, payload: Payload) => void,
    ) =>
      calls.on<Payload>(channel, ({ sender }: IpcEvent, payload) => {
        const { ambient } = this;
        if (ambient?.window.page === sender && payload) act(ambient, payload);
      });
    onPage<AmbientAction>("ambient:action", (ambient, action) => {
      const { current } = this;
      ambient.followAction(action);
      current?.window.page.send("ambient:action", action);
      if (action.type === "openThread" || action.type === "openLink") current?.window.show();
    });
    onPage<{ overChrome: boolean; focusable: boolean }>("ambient:setInteractive", (ambient, hit) =>
      ambient.setInteractive(hit),
    );
    onPage<AmbientPiece[]>("ambient:setPieces", (ambient, pieces) => ambient.setPieces(pieces));
  }

  private refresh() {
    const { current } = this;
    if (current && !this.ambient) this.start();
    this.ambient?.show((current && this.snapshots.get(current)) ?? null);
    this.voiceKey.setConsumeEscape(current !== null && this.open.has(current));
  }

  private forget(shellWindow: ShellWindow) {
    this.snapshots.delete(shellWindow);
    this.open.delete(shellWindow);
    if (this.listening === shellWindow) this.listening = null;
    if (this.snapshots.size) this.refresh();
  }

  private start() {
    const { host } = this.shell;
    this.ambient = new AmbientWindow(this.shell);
    this.voiceKey.start((type) => this.tellVoiceKey(type));
    void host.system
      .registerShortcut(textShortcut, () => this.ambient?.toggleText())
      .then((isFree) => {
        if (!isFree) console.warn(`[ambient] ${textShortcut} shortcut was not registered`);
      });
  }

  private tellVoiceKey(type: AmbientVoiceKey["type"]) {
    // Pages hear of Escape themselves, and one press would count twice.
    if (type === "esc" && this.shell.host.windows.focused()) return;
    if (type === "down") this.called = this.current;
    const hearer = this.called ?? this.current;
    if (type === "up") this.called = null;
    if (hearer && !hearer.window.isDestroyed()) {
      hearer.window.page.send("ambient:voice-key", { type } satisfies AmbientVoiceKey);
    }
  }
}
