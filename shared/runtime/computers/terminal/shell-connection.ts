import { t } from "@lingui/core/macro";
import type { DesktopTerminalStore } from "./desktop-terminal-store.ts";
import { type EchoScreen, LocalEcho } from "./local-echo.ts";
import type { ShellLink, ShellListener, ShellPlace } from "./shell-link.ts";
import type { TerminalTab } from "./terminal-tab.ts";

const CONNECT_TIMEOUT_MS = 45_000;

/** The emulator of a terminal tab. */
export interface TerminalScreen extends EchoScreen, ShellPlace {
  /** A text that draws all that there is. */
  readonly drawing: string;
  /** The text resets the emulator and draws all that there is. */
  redraw(screen: string, onDrawn?: () => void): void;
  /** What follows comes below all that there is, without the modes that the last programs have set. */
  beginBelow(): void;
}

/** Joins a tab's emulator to its shell, from the first attempt until the view goes or the user tries again. */
export class ShellConnection implements ShellListener {
  private readonly link: ShellLink;
  /** Only for another computer: what runs here answers at once. */
  private readonly echo: LocalEcho | null;
  private readonly timer: ReturnType<typeof setTimeout> | undefined;
  /** As far as is known, until the screen of one that runs already comes. */
  private isNewShell = false;

  constructor(
    private readonly tab: TerminalTab,
    private readonly screen: TerminalScreen,
    store: DesktopTerminalStore,
  ) {
    const { isLocal, sessionId: id, computerId, cwd, shell, openMode } = tab.shown;
    tab.setStatus("connecting");
    tab.setCutOff(false);
    this.echo = isLocal ? null : new LocalEcho(screen);
    if (!isLocal) this.timer = setTimeout(() => this.giveUp(), CONNECT_TIMEOUT_MS);
    const spec = { id, computerId, cwd, shell, openMode };
    this.link = store.openLink(tab.shown, spec, screen, this);
  }

  close() {
    clearTimeout(this.timer);
    this.link.close();
    this.echo?.close();
  }

  /** What is painted ahead never holds it back. */
  input(data: string) {
    this.echo?.noteInput(data);
    this.link.input(data);
  }

  adapt() {
    this.link.adapt();
  }

  kill() {
    this.link.kill();
  }

  onOutput(data: string, onDrawn?: () => void) {
    if (this.hasFailed) return;
    if (this.echo) this.echo.writeOutput(data);
    else this.screen.write(data, onDrawn);
    this.tab.setStatus("active");
  }

  onReplay(texts: readonly string[], onDrawn?: () => void) {
    if (this.hasFailed) return;
    this.echo?.forget();
    this.isNewShell = false;
    this.screen.redraw(texts.join(""), onDrawn);
    this.tab.setStatus("active");
  }

  onExit(exitCode: number) {
    // Not into the picture that a program has left there when its computer stopped.
    this.screen.beginBelow();
    this.screen.write(`[${t`Process exited with code ${exitCode}`}]\r\n`);
    this.screen.write(`[${t`Press Enter to start again`}]\r\n`);
    this.tab.setStatus("exited");
  }

  onError(error: string) {
    this.writeError(t`Error: ${error}`);
    if (this.tab.status === "connecting") this.tab.fail(error);
    else this.tab.setStatus("active");
  }

  /** After a broken line all phases come again. */
  onPhase(phase: string) {
    if (phase === "starting_terminal") this.isNewShell = true;
    if (this.tab.status !== "connecting") {
      if (phase === "connected" && this.isNewShell) this.screen.beginBelow();
    } else if (phase === "connected") this.tab.setStatus("active");
    else this.tab.setPhase(phase);
  }

  onLine(isUp: boolean) {
    this.tab.setCutOff(!isUp);
  }

  private get hasFailed(): boolean {
    return this.tab.status === "disconnected";
  }

  private giveUp() {
    if (this.tab.status !== "connecting") return;
    this.writeError(t`Timed out waiting for terminal to start`);
    this.tab.fail("");
  }

  private writeError(text: string) {
    this.screen.write(`\r\n\x1b[31m[${text}]\x1b[0m\r\n`);
  }
}
