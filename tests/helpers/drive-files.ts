import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { EventSourceParserStream } from "eventsource-parser/stream";
import { onTestFinished, vi } from "vitest";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { startTestService } from "#platform/service/testing.ts";
import { createSyncEngineTwin } from "#platform/sync-engine/node/twin.ts";
import { type FakeStores, testAuth, testRuntime } from "#shared/runtime/testing.ts";
import { selectDirectoryEntries } from "#shared/sync/queries/fs-cache.ts";

/** The `EventSource` of browsers, as far as the stream of a space needs it. */
class NodeEventSource extends EventTarget {
  private readonly aborter = new AbortController();

  constructor(url: string) {
    super();
    this.read(url).catch(() => this.dispatchEvent(new Event("error")));
  }

  close() {
    this.aborter.abort();
  }

  private async read(url: string) {
    const { signal } = this.aborter;
    const events = (await fetch(url, { signal })).body
      ?.pipeThrough(new TextDecoderStream())
      .pipeThrough(new EventSourceParserStream());
    for await (const { event = "message", data } of events ?? []) {
      this.dispatchEvent(new MessageEvent(event, { data }));
    }
  }
}

/** A page with a database of its own, and the folder of its space's storage "Files". */
export async function openFiles() {
  const service = await startTestService();
  const { userId, spaceId, token } = await signIn(service.url, "anna");
  const [{ containerId, folder }] = (await ask(service.url, "GET /dev/drive")).body;
  vi.stubGlobal("EventSource", NodeEventSource);

  const engine = createSyncEngineTwin();
  const request = vi.fn((url: string | URL | Request, init?: RequestInit) => fetch(url, init));
  const user = { id: userId, email: "anna@example.org" };
  const stores = {
    session: { activeSession: { type: "user", userId, email: user.email }, user },
    space: { currentSpaceId: spaceId },
  };
  const runtime = testRuntime(stores as FakeStores, {
    apiUrl: service.url,
    auth: testAuth(token),
    loadSyncEngine: async () => engine,
    fetch: request as typeof fetch,
  });
  const { broadcast, db, fs } = runtime;
  await db.openLocal();
  onTestFinished(async () => {
    fs.close();
    broadcast.unsubscribe();
    await db.resetEngine();
    vi.unstubAllGlobals();
    await service.close();
  });
  await new Promise<void>((resolve) => {
    const stop = broadcast.onConnected(() => {
      stop();
      resolve();
    });
    broadcast.subscribe(spaceId);
  });

  const put = (...names: string[]) => {
    for (const name of names) writeFileSync(join(folder, name), name);
  };
  return {
    runtime,
    service,
    containerId: String(containerId),
    folder: String(folder),
    /** Answers in place of the service. */
    request,
    put,
    /** Settles once the page has heard of them. */
    putAndTell: async (...names: string[]) => {
      // The service tells of a folder once it has listed that.
      await ask(
        service.url,
        `GET /spaces/${spaceId}/fs?containerId=${containerId}&path=`,
        null,
        token,
      );
      await new Promise<void>((resolve) => {
        const stop = broadcast.onFsChanges(() => {
          stop();
          resolve();
        });
        put(...names);
      });
    },
    /** What a tree would show of a directory. */
    shown: async (parentPath = "") => {
      const rows = await db.getAll(...selectDirectoryEntries(containerId, parentPath));
      return rows.map(({ name }) => String(name));
    },
    listings: () =>
      request.mock.calls.filter(([url]) => new URL(String(url)).pathname.endsWith("/fs")).length,
  };
}
