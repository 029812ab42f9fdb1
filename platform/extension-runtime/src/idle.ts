import type { Rest, Screen } from "../../desktop/contract.ts";
import type { RunningExtension } from "./running-extension.ts";

type IdleState = "active" | "idle" | "locked";

const usualSeconds = 60;
/** Chrome goes by no shorter time either. */
const leastSeconds = 15;

/** The display tells nothing by itself, so it is asked this often while an extension wants to hear of a change. */
const lookMs = 1000;

/** `chrome.idle`: whether somebody uses this machine. By it password managers know when to lock. */
export class Idle {
  private timer: NodeJS.Timeout | null = null;
  private readonly seconds = new WeakMap<RunningExtension, number>();
  private readonly told = new WeakMap<RunningExtension, IdleState>();

  constructor(
    private readonly screen: Screen,
    private readonly extensions: ReadonlyMap<string, RunningExtension>,
  ) {}

  async call(extension: RunningExtension, method: string, [seconds]: unknown[]): Promise<unknown> {
    if (method === "queryState") return stateOf(await this.screen.readRest(), Number(seconds));
    if (method !== "setDetectionInterval")
      throw new Error(`chrome.idle.${method} is not available`);
    this.seconds.set(extension, Number(seconds));
    return undefined;
  }

  /** Until nobody listens any more. */
  watch() {
    this.timer ??= setTimeout(async () => {
      const listening = [...this.extensions.values()].filter((one) => one.listensTo(changed));
      const rest = listening.length > 0 && (await this.screen.readRest().catch(() => null));
      for (const extension of rest ? listening : []) {
        const state = stateOf(rest as Rest, this.seconds.get(extension) ?? usualSeconds);
        const isNews = state !== (this.told.get(extension) ?? "active");
        this.told.set(extension, state);
        if (isNews) extension.tell(changed, [state]);
      }
      this.timer = null;
      if (listening.length > 0) this.watch();
    }, lookMs).unref();
  }
}

const changed = "idle.onStateChanged";

function stateOf({ ms, isCovered }: Rest, seconds: number): IdleState {
  if (isCovered) return "locked";
  return ms >= Math.max(seconds, leastSeconds) * 1000 ? "idle" : "active";
}
