import { API_URL } from "../../../build-settings/build-settings.ts";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import { readJson } from "../../ground/storage/read-json.ts";
import type { RuntimeStorage } from "../../ground/storage/runtime-storage.ts";
import { Timer } from "../../ground/stores/timer.ts";

type Shell = Pick<
  BrowserBridge,
  "adblockFetchLists" | "adblockRulesArtifactId" | "adblockUpdateEngine"
>;

/** What the shell has got last from any window. */
interface Compiled {
  rulesArtifactId: string;
  lists: string;
  compiledAt: number;
}

const storageKey = "adblock-lists";

/** Lists change every few days. */
const freshMs = 24 * 3_600_000;
const retryMs = 60_000;

/** On the service, as the API, unless they name another one. */
const listAddresses = () =>
  import.meta.env.ADBLOCK_LISTS.split(/\s+/)
    .filter(Boolean)
    .map((list) => new URL(list, API_URL).href);

/** Compiles the filter lists for the shell, which keeps the result. All windows share the work. */
export class FilterLists {
  private readonly retry = new Timer();
  private isClosed = false;

  constructor(
    private readonly shell: Shell,
    private readonly storage: RuntimeStorage,
    private readonly compile = compileInWorker,
    private readonly getLists = listAddresses,
  ) {}

  close() {
    this.isClosed = true;
    this.retry.stop();
  }

  /** Rules that have been lost since, or that this shell can't read, are made anew. */
  async check(): Promise<void> {
    const { rulesArtifactId } = this.compiled;
    if (rulesArtifactId && (await this.shell.adblockRulesArtifactId()) !== rulesArtifactId)
      this.storage.remove(storageKey);
    await this.refresh();
  }

  /** Without the service the last rules hold until it can be reached. */
  async refresh(): Promise<void> {
    try {
      await navigator.locks.request(storageKey, () => this.compileStale());
    } catch {
      if (!this.isClosed) this.retry.start(retryMs, () => this.refresh());
    }
  }

  private get compiled(): Partial<Compiled> {
    return readJson(this.storage, storageKey) ?? {};
  }

  private async compileStale() {
    const { compiledAt = 0, lists: known } = this.compiled;
    const lists = this.getLists();
    const names = lists.join(" ");
    if (this.isClosed || lists.length === 0) return;
    if (known === names && Math.abs(Date.now() - compiledAt) < freshMs) return;
    const texts = await this.shell.adblockFetchLists(lists);
    // Such as the page by which a network asks for a sign-in.
    if (texts.some((text) => /^\s*</.test(text))) throw new Error("A filter list is a web page");
    const { rulesArtifactId } = await this.shell.adblockUpdateEngine(await this.compile(texts));
    const compiled: Compiled = { rulesArtifactId, lists: names, compiledAt: Date.now() };
    this.storage.set(storageKey, JSON.stringify(compiled));
  }
}

function compileInWorker(texts: string[]): Promise<Uint8Array> {
  const worker = new Worker(new URL("./compile-lists-worker.ts", import.meta.url), {
    type: "module",
  });
  const compiled = new Promise<Uint8Array>((resolve, reject) => {
    worker.onmessage = ({ data }) => resolve(data);
    worker.onerror = (event) => {
      // Else it would count as an error of the page.
      event.preventDefault();
      reject(new Error(event.message));
    };
    worker.postMessage(texts);
  });
  return compiled.finally(() => worker.terminate());
}
