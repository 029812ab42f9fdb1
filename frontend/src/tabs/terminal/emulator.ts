import { CanvasAddon } from "@xterm/addon-canvas";
import { FitAddon } from "@xterm/addon-fit";
import { WebLinksAddon } from "@xterm/addon-web-links";
import { WebglAddon } from "@xterm/addon-webgl";
import { type ITerminalAddon, Terminal } from "@xterm/xterm";
import emulatorStyle from "@xterm/xterm/css/xterm.css?raw";
import { reaction } from "mobx";
import type { TerminalScreen } from "#shared/runtime/computers/terminal/shell-connection.ts";
import { shortcutKeyFromEvent } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import type { FindBarStore, FindDriver } from "#shared/runtime/workspace/find/find-bar-store.ts";
import { searchPattern } from "#shared/sync/find-occurrences.ts";
import { drawTerminal, endPrograms } from "#shared/terminal/draw-terminal.ts";
import { insidesOf } from "#shared/terminal/emulator-insides.ts";
import { scrollbackLines, setUpEmulator } from "#shared/terminal/set-up-emulator.ts";
import type { TerminalView } from "#shared/types/terminal.ts";
import { isWebUrl } from "#shared/url/own-addresses.ts";
import { openLink } from "../../components/links/open-link.ts";
import { runtime } from "../../runtime.ts";
import { blinkCursor, cursorStyle } from "./cursor-blink.ts";
import { DrawingQueue } from "./drawing-queue.ts";
import { timeNextFrame } from "./frame-time.ts";
import { LineSearch } from "./line-search.ts";
import { searchDecorations, shellColors, terminalTheme } from "./terminal-theme.ts";

const maxHighlights = 1000;

const linesFontName = "Terminal lines";
/** A little larger than the text, so that the lines which programs draw with characters have no gaps between two rows. */
const linesFont = `@font-face {
  font-family: "${linesFontName}";
  src: local("Liberation Mono"), local("DejaVu Sans Mono"), local("Menlo"), local("Courier New");
  unicode-range: U+2500-259F;
  size-adjust: 112%;
}`;

/** Have the icons of many prompts. Only for common signs Chromium also looks in fonts that nobody names. */
const iconFonts = '"Symbols Nerd Font Mono", "MesloLGS NF"';

/** A shell runs nothing that stands between them. */
const pasteMarks = ["\x1b[200~", "\x1b[201~"] as const;

// As a style sheet of its own it would have to pass through the whole CSS pipeline of the build.
const sheet = new CSSStyleSheet();
sheet.replaceSync(emulatorStyle + cursorStyle + linesFont);
document.adoptedStyleSheets.push(sheet);

/** Draws a shell in an element, in the colours of the theme. */
export class Emulator implements TerminalScreen {
  readonly terminal: Terminal;
  private readonly fitting = new FitAddon();
  private readonly search = new LineSearch({ highlightLimit: maxHighlights });
  private renderer: ITerminalAddon | null = null;
  private isShown = true;
  /** What there was room for when it was measured last; null before that. */
  private room: { cols: number; rows: number } | null = null;
  private readonly queue = new DrawingQueue(
    (text, onDrawn) => this.terminal.write(text, onDrawn),
    timeNextFrame,
  );
  private readonly stopBlinking: () => void;
  private readonly stopFollowingChoices: () => void;

  constructor(private readonly element: HTMLElement) {
    const openWebLink = (_event: MouseEvent, url: string) => isWebUrl(url) && openLink(url);
    this.terminal = new Terminal({
      fontFamily: `"${linesFontName}", Menlo, Monaco, "Courier New", monospace, ${iconFonts}`,
      fontSize: 13,
      lineHeight: 1,
      // Programs choose their colours for a dark screen.
      minimumContrastRatio: 4.5,
      scrollback: scrollbackLines,
      allowProposedApi: true,
      linkHandler: { activate: openWebLink },
    });
    setUpEmulator(this.terminal);
    this.terminal.loadAddon(this.fitting);
    this.terminal.loadAddon(this.search);
    this.terminal.loadAddon(new WebLinksAddon(openWebLink));
    this.terminal.open(element);
    // Control+C is for the shell, except on macOS, where this chord is nothing.
    this.terminal.attachCustomKeyEventHandler((event) => {
      if (shortcutKeyFromEvent(event) !== "ctrl+shift+c") return true;
      event.preventDefault();
      if (event.type === "keydown") this.copy();
      return false;
    });
    // For a screen reader the emulator lets go of keys that the shell has had, and the page would take them too.
    this.terminal.onKey(({ domEvent }) => {
      domEvent.stopPropagation();
      if (/^(Tab|F\d+)$/.test(domEvent.key)) domEvent.preventDefault();
    });
    this.renderFast();
    this.stopBlinking = blinkCursor(this.terminal);
    this.stopFollowingChoices = reaction(
      () => [runtime.theme.effectiveMode, runtime.terminal.hasScreenReader] as const,
      ([, screenReaderMode]) => {
        this.terminal.options = { theme: terminalTheme(), screenReaderMode };
      },
      { fireImmediately: true },
    );
  }

  close() {
    this.stopFollowingChoices();
    this.stopBlinking();
    this.queue.close();
    this.dropRenderer();
    this.terminal.dispose();
  }

  get view(): TerminalView | null {
    const { cols, rows } = this.terminal;
    return this.room && { cols, rows, colors: shellColors() };
  }

  /** Whether the shell has the size for which there is room here. It may be used in another window. */
  get isFitted(): boolean {
    const { room, terminal } = this;
    return room?.cols === terminal.cols && room.rows === terminal.rows;
  }

  get drawing(): string {
    return drawTerminal(this.terminal) + this.queue.undelivered;
  }

  /** None in a full-screen program, nor before other text; the last column would begin a new line. */
  get roomAtCursor(): number {
    const { buffer, cols } = this.terminal;
    const { baseY, cursorX, cursorY, type } = buffer.active;
    if (!this.queue.isEmpty || type !== "normal") return 0;
    const rest = buffer.active.getLine(baseY + cursorY)?.translateToString(true, cursorX);
    return rest ? 0 : cols - 1 - cursorX;
  }

  write(data: string, onDrawn?: () => void) {
    this.queue.add(data, onDrawn);
  }

  redraw(screen: string, onDrawn?: () => void) {
    this.queue.beginWith(screen, onDrawn);
  }

  setShown(isShown: boolean) {
    this.isShown = isShown;
    this.queue.setShown(isShown);
  }

  beginBelow() {
    this.write(endPrograms(this.terminal));
  }

  /** Fills its element, and answers whether that changes the size. It measures nothing that is out of view. */
  fit(): boolean {
    const { clientHeight, clientWidth } = this.element;
    if (!this.isShown || !clientHeight || !clientWidth) return false;
    const { cols = Number.NaN, rows = Number.NaN } = this.fitting.proposeDimensions() ?? {};
    if (!Number.isFinite(cols) || !Number.isFinite(rows)) return false;
    this.room = { cols, rows };
    if (this.isFitted) return false;
    this.fitting.fit();
    return true;
  }

  /**
   * Hears of what the user does: keys, pointer and focus. What a program asks its terminal is answered where the shell
   * runs, so nothing that this emulator would say by itself is for the shell.
   */
  onInput(listen: (data: string) => void) {
    const { terminal } = this;
    let isByUser = false;
    insidesOf(terminal).coreService.onUserInput(() => {
      isByUser = true;
      this.queue.hurry();
    });
    terminal.onData((data) => {
      if (isByUser) listen(withoutKeys(data));
      isByUser = false;
    });
    // A pointer beyond column 95 has bytes that are no text in this old form.
    terminal.onBinary((data) => /^[\0-\x7f]*$/.test(data) && listen(data));
    for (const [type, report] of [
      ["focus", "\x1b[I"],
      ["blur", "\x1b[O"],
    ] as const) {
      terminal.textarea?.addEventListener(type, () => {
        if (terminal.modes.sendFocusMode) listen(report);
      });
    }
  }

  copy() {
    if (this.terminal.hasSelection()) runtime.copyToClipboard(this.terminal.getSelection());
  }

  /** Searches for the find bar of its tab. */
  driverFor(find: FindBarStore): FindDriver {
    const { search } = this;
    search.onDidChangeResults(({ resultIndex, resultCount }) => {
      find.applyResult(resultIndex + 1, resultCount, true);
    });
    const stop = () => {
      search.clearDecorations();
      find.applyResult(0, 0, true);
    };
    const options = () => ({ regex: true, decorations: searchDecorations() });
    const pattern = () => searchPattern(find.query).source;
    return {
      setQuery(query) {
        if (query) search.findNext(pattern(), { ...options(), incremental: true });
        else stop();
      },
      next: () => void search.findNext(pattern(), options()),
      prev: () => void search.findPrevious(pattern(), options()),
      stop,
    };
  }

  /** The browser gives few pages at a time what this takes, and takes it back when it likes. */
  private renderFast() {
    // Without a graphics card the emulator's own elements take a quarter of the time that a canvas does.
    if (!hasGraphicsCard()) return;
    try {
      const webgl = new WebglAddon();
      webgl.onContextLoss(() => this.renderOnCanvas());
      this.terminal.loadAddon(webgl);
      this.renderer = webgl;
    } catch (error) {
      console.warn("[terminal] webgl renderer failed, trying canvas", error);
      this.renderOnCanvas();
    }
  }

  private renderOnCanvas() {
    this.dropRenderer();
    try {
      const canvas = new CanvasAddon();
      this.terminal.loadAddon(canvas);
      this.renderer = canvas;
    } catch (error) {
      console.warn("[terminal] canvas renderer failed, staying on DOM", error);
    }
  }

  private dropRenderer() {
    try {
      this.renderer?.dispose();
    } catch (error) {
      console.warn("[terminal] renderer addon dispose failed", error);
    }
    this.renderer = null;
  }
}

/** What a page has put on the clipboard may hold the end mark, or Control+Z: the rest would run as if it was typed. */
function withoutKeys(data: string): string {
  const [start, end] = pasteMarks;
  if (!data.startsWith(start)) return data;
  const text = data.slice(start.length, -end.length);
  return start + text.replace(/(?![\t\r])\p{Cc}/gu, "") + end;
}

function hasGraphicsCard(): boolean {
  const options = { failIfMajorPerformanceCaveat: true };
  const canvas = document.createElement("canvas");
  const context = canvas.getContext("webgl2", options) as WebGL2RenderingContext | null;
  const info = context?.getExtension("WEBGL_debug_renderer_info");
  const name = info && context?.getParameter(info.UNMASKED_RENDERER_WEBGL);
  context?.getExtension("WEBGL_lose_context")?.loseContext();
  // A browser without a window does not say by itself that a program draws.
  return context !== null && !/swiftshader|llvmpipe/i.test(name ?? "");
}
