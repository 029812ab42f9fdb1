import { join } from "node:path";
import type {
  AmbientAction,
  AmbientLivePatch,
  AmbientSnapshot,
  AmbientVoiceKey,
} from "#shared/types/ambient.ts";
import type { AmbientPiece } from "#shared/types/ambient-page.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { AmbientClient } from "./ambient-client.ts";
import { AmbientWindow, type PointerPlace } from "./ambient-window.ts";
import { keyAddOns } from "./key-add-ons.ts";
import { VoiceKeyMonitor } from "./voice-key-monitor.ts";

const textShortcut = "Alt+T";

/**
 * Leads between the voice assistant's window and the pages of all others, each of which has an assistant of its own. The
 * one of the window used last is asked and shown, but for one that still listens.
 */
export class AmbientAssistant {
  private ambient: AmbientWindow | null = null;
  private readonly clients = new Map<ShellWindow, AmbientClient>();
  private listening: AmbientClient | null = null;
  /** Hears of the voice key until that is let go. */
  private called: AmbientClient | null = null;
  private readonly voiceKey: VoiceKeyMonitor;

  constructor(private readonly shell: Shell) {
    const { host, environment, registry, clock } = shell;
    const trace = join(host.app.getPath("userData"), "tovane-voice-key.log");
    this.voiceKey = new VoiceKeyMonitor(keyAddOns(shell), environment.platform, trace, clock);
    this.followPages();
    this.followOwnPage();
    for (const shellWindow of registry.getAll()) this.follow(shellWindow);
    registry.onCreated(({ shellWindow }) => this.follow(shellWindow));
  }

  /** Until somebody is signed in again. */
  close() {
    const { ambient } = this;
    if (!ambient) return;
    this.ambient = null;
    this.voiceKey.stop();
    this.shell.host.system.unregisterShortcut(textShortcut);
    ambient.close();
  }

  private get current(): AmbientClient | null {
    if (this.listening?.snapshot) return this.listening;
    const used = this.shell.registry.listByLastUse().map((each) => this.clients.get(each));
    return used.find((client) => client?.snapshot) ?? null;
  }

  private follow(shellWindow: ShellWindow) {
    const { window } = shellWindow;
    const client = new AmbientClient(window, this.shell.clock, () => this.refresh());
    this.clients.set(shellWindow, client);
    window.on("focus", () => this.refresh());
    window.on("closed", () => {
      this.clients.delete(shellWindow);
      if (this.listening === client) this.listening = null;
      this.refresh();
    });
  }

  private followPages() {
    const on = <Payload>(
      channel: string,
      listener: (client: AmbientClient, payload: Payload | undefined) => void,
    ) =>
      this.shell.calls.registerWindowIpcOneWay<Payload>(channel, (from, _, payload) => {
        const client = this.clients.get(from);
        if (!client) return;
        listener(client, payload);
        this.refresh();
      });
    on<AmbientSnapshot>("ambient:pushSnapshot", (client, snapshot) => {
      if (snapshot) client.take(snapshot);
    });
    on<AmbientLivePatch>("ambient:pushLive", (client, patch) => {
      if (patch && client === this.current) this.ambient?.showLive(patch);
    });
    on<boolean>("ambient:recording", (client, isRecording) => {
      // Behind other programs its page would hear nothing.
      client.window.page.setBackgroundThrottling(!isRecording);
      if (isRecording) this.listening = client;
      else if (this.listening === client) this.listening = null;
    });
    on<boolean>("ambient:open", (client, isOpen) => {
      client.isOpen = isOpen === true;
    });
    on<boolean>("menu:setLoggedIn", (client, isLoggedIn) => {
      client.noteSignIn(isLoggedIn === true);
    });
  }

  private followOwnPage() {
    const on = <Payload>(
      channel: string,
      listener: (ambient: AmbientWindow, payload: Payload) => void,
    ) =>
      this.shell.calls.on<Payload>(channel, ({ sender }, payload) => {
        const { ambient } = this;
        if (ambient?.window.page === sender && payload) listener(ambient, payload);
      });
    on<AmbientAction>("ambient:action", (ambient, action) => {
      ambient.moveKeyboardAfter(action);
      this.current?.act(action);
    });
    on<PointerPlace>("ambient:setInteractive", (ambient, place) => ambient.setInteractive(place));
    on<AmbientPiece[]>("ambient:setPieces", (ambient, pieces) => ambient.setPieces(pieces));
  }

  private refresh() {
    const { current } = this;
    if (!current?.snapshot) return this.close();
    this.ambient ??= this.start();
    this.ambient.show(current.snapshot);
    this.voiceKey.setConsumeEscape(current.isOpen);
  }

  private start(): AmbientWindow {
    const { host } = this.shell;
    this.voiceKey.start((type) => this.tellVoiceKey(type));
    void host.system
      .registerShortcut(textShortcut, () => this.ambient?.toggleText())
      .then((isFree) => {
        if (!isFree) console.warn(`[ambient] ${textShortcut} shortcut was not registered`);
      });
    return new AmbientWindow(this.shell);
  }

  private tellVoiceKey(type: AmbientVoiceKey["type"]) {
    // Pages hear of Escape themselves, and one press would count twice.
    if (type === "esc" && this.shell.host.windows.focused()) return;
    if (type === "down") this.called = this.current;
    (this.called ?? this.current)?.tellVoiceKey(type);
    if (type === "up") this.called = null;
  }
}
