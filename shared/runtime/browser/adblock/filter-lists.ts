import { API_URL } from "../../../build-settings/build-settings.ts";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import { exactServiceUrl } from "../../../url/own-addresses.ts";
import { readJson } from "../../ground/storage/read-json.ts";
import type { RuntimeStorage } from "../../ground/storage/runtime-storage.ts";
import { Timer } from "../../ground/stores/timer.ts";
import type { CompiledLists } from "./compile-lists-worker.ts";

type Shell = Pick<
  BrowserBridge,
  "adblockFetchLists" | "adblockFetchResources" | "adblockRulesArtifactId" | "adblockUpdateEngine"
>;

/** What the shell has got last from any window. */
interface Compiled {
  rulesArtifactId: string;
  lists: string;
  compiledAt: number;
  freshMs: number;
}

const storageKey = "adblock-lists";

const hourMs = 3_600_000;
/** Lists change every few days. */
const freshMs = 24 * hourMs;
const firstRetryMs = 60_000;

/** The shell fetches them. They are on the service, as the API, unless they name another one. */
const listAddresses = () =>
  import.meta.env.ADBLOCK_LISTS.split(/\s+/)
    .filter(Boolean)
    .map((list) => new URL(list, exactServiceUrl(API_URL)).href);

/** Compiles the filter lists for the shell, which keeps the result. All windows share the work. */
export class FilterLists {
  private readonly retry = new Timer();
  private retryMs = firstRetryMs;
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
      this.retryMs = firstRetryMs;
    } catch {
      if (!this.isClosed) this.retry.start(this.retryMs, () => this.refresh());
      this.retryMs = Math.min(2 * this.retryMs, hourMs);
    }
  }

  private get compiled(): Partial<Compiled> {
    return readJson(this.storage, storageKey) ?? {};
  }

  private async compileStale() {
    const { compiledAt = 0, freshMs: knownMs = 0, lists: known } = this.compiled;
    const lists = this.getLists();
    const names = lists.join(" ");
    if (this.isClosed || lists.length === 0) return;
    if (known === names && Math.abs(Date.now() - compiledAt) < knownMs) return;
    const [answers, resources] = await Promise.all([
      this.shell.adblockFetchLists(lists),
      lists.every(isOnService) ? null : this.shell.adblockFetchResources().catch(() => null),
    ]);
    const texts = answers.filter((text) => text !== null && !isWebPage(text)) as string[];
    if (texts.length === 0) throw new Error("No filter list can be had");
    const rules = await this.compile(texts, resources);
    const { rulesArtifactId } = await this.shell.adblockUpdateEngine(rules);
    const compiled: Compiled = {
      rulesArtifactId,
      lists: names,
      compiledAt: Date.now(),
      freshMs: texts.length === lists.length ? freshMs : hourMs,
    };
    this.storage.set(storageKey, JSON.stringify(compiled));
  }
}

const isOnService = (list: string) => list.startsWith(exactServiceUrl(API_URL));

/** Such as the one by which a network asks for a sign-in. */
const isWebPage = (text: string) => /^\s*</.test(text);

function compileInWorker(...lists: CompiledLists): Promise<Uint8Array> {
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
    worker.postMessage(lists);
  });
  return compiled.finally(() => worker.terminate());
}
