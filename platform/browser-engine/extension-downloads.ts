import type { DesktopHost, WebContents } from "#platform/desktop/contract.ts";
import type { EngineEventPayloads } from "#shared/types/browser-engine.ts";
import type { ChromeEvent } from "#shared/types/extensions.ts";
import type { EngineFiles } from "./files.ts";

type FileNews = EngineEventPayloads["download"];

/** As `chrome.downloads` has it. */
interface DownloadItem {
  id: number;
  url: string;
  finalUrl: string;
  /** Where it lies, and its name alone until it is whole. */
  filename: string;
  state: "in_progress" | "interrupted" | "complete";
  error?: string;
  startTime: string;
  endTime?: string;
  bytesReceived: number;
  totalBytes: number;
  fileSize: number;
  mime: string;
  danger: "safe";
  paused: false;
  canResume: false;
  exists: boolean;
  incognito: boolean;
}

interface DownloadQuery extends Partial<DownloadItem> {
  query?: string[];
  startedAfter?: number | string;
  orderBy?: string[];
  limit?: number;
}

const errors: Partial<Record<FileNews["state"], string>> = {
  cancelled: "USER_CANCELED",
  interrupted: "NETWORK_FAILED",
};

/** What pages of a partition have saved in this run, as its extensions know it. */
export class ExtensionDownloads {
  private readonly items = new Map<string, DownloadItem>();
  /** By which extensions know them, in their order. */
  private readonly ids: string[] = [];

  constructor(
    private readonly host: DesktopHost,
    private readonly files: EngineFiles,
    private readonly isIncognito: boolean,
    /** The page that saves what an extension wants. */
    private readonly pageInView: () => WebContents | null,
  ) {}

  eventsFor(news: FileNews): ChromeEvent[] {
    const known = this.items.get(news.id);
    const item = this.read(news, known);
    this.items.set(news.id, item);
    if (!known) return [{ name: "downloads.onCreated", values: [item] }];
    const changes = (["state", "filename", "error", "endTime"] as const).flatMap((name) =>
      known[name] === item[name] ? [] : [[name, { previous: known[name], current: item[name] }]],
    );
    if (changes.length === 0) return [];
    return [
      { name: "downloads.onChanged", values: [{ id: item.id, ...Object.fromEntries(changes) }] },
    ];
  }

  /** Null for a call that nobody here answers. */
  answer(type: string, payload: DownloadQuery): Promise<unknown> | null {
    switch (type) {
      case "downloads.download":
        return this.download(String(payload.url), payload.filename);
      case "downloads.search":
        return Promise.resolve(this.search(payload));
      case "downloads.erase":
        return Promise.resolve(this.erase(payload));
      case "downloads.cancel":
        return Promise.resolve(this.files.cancelDownload(this.idOf(payload)));
      case "downloads.show":
        return this.show(this.idOf(payload));
      case "downloads.showDefaultFolder":
        return this.host.system.openPath(this.host.app.getPath("downloads")).then(() => undefined);
    }
    return null;
  }

  /** The user finds it among the downloads of the page in view. */
  private async download(url: string, filename = ""): Promise<number> {
    if (!/^(https?|data):/.test(url)) throw new Error(`Extensions can't save ${url}`);
    const page = this.pageInView();
    if (!page) throw new Error("No web page is open");
    // Where the user is, the extension may not know.
    const { id } = await page.saveURL(url, "", filename.split("/").at(-1));
    return this.numberOf(id);
  }

  private search({ query = [], startedAfter = 0, orderBy = [], limit, ...wanted }: DownloadQuery) {
    const words = query.map((word) => word.toLowerCase());
    const found = [...this.items.values()].filter((item) => {
      const text = `${item.url} ${item.filename}`.toLowerCase();
      return (
        Date.parse(item.startTime) >= Number(new Date(startedAfter)) &&
        words.every((word) => text.includes(word)) &&
        Object.entries(wanted).every(([name, value]) => item[name as keyof DownloadItem] === value)
      );
    });
    if (orderBy[0] === "-startTime") found.reverse();
    return found.slice(0, limit || undefined);
  }

  /** The files stay, and the user's own list. */
  private erase(query: DownloadQuery): number[] {
    const erased = this.search(query).map(({ id }) => id);
    for (const id of erased) this.items.delete(this.idOf({ id }));
    return erased;
  }

  private async show(id: string) {
    this.host.system.showItemInFolder(this.files.pathOfDownload(id));
  }

  private read(news: FileNews, known?: DownloadItem): DownloadItem {
    const { id, state, url, mimeType = "", bytesReceived, fileName, tempPath } = news;
    const isOver = state !== "started" && state !== "progress";
    const totalBytes = news.totalBytes || (isOver ? bytesReceived : -1);
    const error = errors[state];
    return {
      id: this.numberOf(id),
      url,
      finalUrl: url,
      filename: tempPath ?? fileName,
      state: error ? "interrupted" : isOver ? "complete" : "in_progress",
      ...(error && { error }),
      startTime: known?.startTime ?? new Date().toISOString(),
      ...(isOver && { endTime: new Date().toISOString() }),
      bytesReceived,
      totalBytes,
      fileSize: totalBytes,
      mime: mimeType,
      danger: "safe",
      paused: false,
      canResume: false,
      exists: tempPath !== null,
      incognito: this.isIncognito,
    };
  }

  private numberOf(id: string): number {
    const index = this.ids.indexOf(id);
    return index < 0 ? this.ids.push(id) : index + 1;
  }

  private idOf({ id = 0 }: DownloadQuery): string {
    const known = this.ids[id - 1];
    if (!known) throw new Error(`There is no download ${id}`);
    return known;
  }
}
