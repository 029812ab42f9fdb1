import { deleteFileCaches } from "../../../../sync/queries/file-caches.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { writeAll } from "../../../ground/db/sql-writer.ts";
import { fetchCode } from "../../../ground/page/fetch-code.ts";
import type { CacheParts } from "./cache-parts.ts";

type Call = (...values: unknown[]) => Promise<unknown>;
type Calls = Record<string | symbol, Call>;

/** The public members of a part, all of which are asynchronous. */
type PartCalls<Name extends keyof CacheParts> = Pick<CacheParts[Name], keyof CacheParts[Name]>;

/**
 * What the device keeps of containers and repositories, so that the drive shows at once what is known.
 * The code comes with the first call, since no start needs it.
 */
export class DriveCache {
  /** Listings of directories. */
  readonly fs = this.callsOf("fs", {
    // A user can leave without a network, and so without that code.
    clearAllLocalCaches: () => writeAll(this.runtime.db, deleteFileCaches),
  });
  /** Texts of files. */
  readonly file = this.callsOf("file");
  /** Results of git. */
  readonly git = this.callsOf("git");
  /** Keeps all of them within their size. */
  readonly eviction = this.callsOf("eviction");
  private parts: Promise<CacheParts> | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  private callsOf<Name extends keyof CacheParts, Own>(name: Name, own?: Own) {
    return new Proxy({ ...own } as Calls, {
      get: (calls, call) => {
        calls[call] ??= async (...values) => {
          const part = (await this.load())[name] as unknown as Calls;
          return part[call]?.(...values);
        };
        return calls[call];
      },
    }) as unknown as PartCalls<Name> & Own;
  }

  private load(): Promise<CacheParts> {
    this.parts ??= fetchCode(() => import("./cache-parts.ts"))
      .then(({ CacheParts }) => new CacheParts(this.runtime))
      .catch((error) => {
        this.parts = null;
        throw error;
      });
    return this.parts;
  }
}
