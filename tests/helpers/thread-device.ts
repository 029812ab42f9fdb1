import { onTestFinished, vi } from "vitest";
import type { TestService } from "#platform/service/contract.ts";
import { TestThread } from "#platform/service/conversation/testing.ts";
import { signIn, type TestUser } from "#platform/service/sync/testing.ts";
import { startTestService, type TestServiceOptions } from "#platform/service/testing.ts";
import { createSyncEngineTwin } from "#platform/sync-engine/node/twin.ts";
import { until } from "#platform/sync-engine/testing.ts";
import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import { plainTextOf } from "#shared/runtime/conversation/thread/records/messages.ts";
import { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { type FakeStores, testAuth, testRuntime } from "#shared/runtime/testing.ts";

/** A service whose agent works only while a test waits, and one thread in it. */
export async function startConversation(options?: TestServiceOptions) {
  const service = await startTestService({ timers: "manual", ...options });
  onTestFinished(() => service.close());
  service.clock.time = Date.now();
  const user = await signIn(service.url, "anna");
  const remote = new TestThread(service, user);
  await user.upload([remote.put()]);
  return {
    service,
    remote,
    openDevice: (fakes?: FakeStores) => ThreadDevice.start(service, user, remote.id, fakes),
    workUntil: (condition: () => unknown) =>
      until(async () => {
        if (condition()) return true;
        service.clock.advance(50);
        await new Promise((resolve) => setTimeout(resolve, 2));
        return false;
      }),
  };
}

/** A page with a database of its own, in step with the service, that opens real threads. */
class ThreadDevice {
  readonly runtime: AppRuntime;
  /** Method and first two parts of the path of each request, such as "POST /chat/resume". */
  readonly requests: string[] = [];
  /** Answers a request in place of the service, when it answers at all. */
  readonly intercept = vi.fn<(route: string) => Response | undefined | Promise<void>>();
  private readonly threads = new Set<Thread>();

  static async start(service: TestService, user: TestUser, threadId: string, fakes?: FakeStores) {
    const device = new ThreadDevice(service, user, threadId, fakes);
    const { db, auth, syncStatus, sync } = device.runtime;
    onTestFinished(async () => {
      for (const thread of device.threads) thread.close();
      sync.close();
      syncStatus.close();
      auth.clearToken();
      await db.resetEngine();
    });
    await db.openLocal();
    syncStatus.init();
    await db.connect();
    await db.waitForReady();
    return device;
  }

  private constructor(
    service: TestService,
    { userId, email, spaceId, token }: TestUser,
    private readonly threadId: string,
    fakes?: FakeStores,
  ) {
    const engine = createSyncEngineTwin();
    const stores = {
      session: {
        activeSession: { type: "user", userId, email },
        user: { id: userId, email },
        isLoggedIn: true,
      },
      space: { currentSpaceId: spaceId },
      userPreferences: { setDefaultMode() {}, setNotificationPriority() {} },
      modelPreferences: {
        getDefaultModelId: () => "auto",
        isGone: () => true,
        effortFor: () => null,
        costTierFor: () => null,
        async refreshModelCatalog() {},
      },
      ...fakes,
    };
    this.runtime = testRuntime(stores as FakeStores, {
      apiUrl: service.url,
      syncServiceUrl: service.url,
      auth: testAuth(token),
      loadSyncEngine: async () => engine,
      fetch: async (url, init) => {
        const path = new URL(String(url)).pathname.split("/").slice(0, 3).join("/");
        const route = `${init?.method ?? "GET"} ${path}`;
        this.requests.push(route);
        return (await this.intercept(route)) ?? fetch(url, init);
      },
    });
    this.runtime.send.getThreadTab = (id) => ({
      visibility: "private",
      content: [...this.threads].findLast((thread) => thread.threadId === id),
    });
  }

  async open(threadId = this.threadId): Promise<Thread> {
    const thread = new Thread(() => threadId, this.runtime);
    this.threads.add(thread);
    thread.init();
    await until(() => thread.history.hydrated && thread.threadRow !== null);
    return thread;
  }

  countOf(route: string): number {
    return this.requests.filter((made) => made === route).length;
  }
}

export function textsOf(thread: Thread): string[] {
  return thread.view.visibleMessages.map(plainTextOf);
}

/** Pages of one user, each with a database of its own and all that lists and opens threads. */
export async function startPages() {
  const conversation = await startConversation();
  const openPage = async (prepare = (_runtime: AppRuntime) => {}) => {
    const { runtime } = await conversation.openDevice();
    const { agents, panes, thread, unread } = runtime;
    // The device would look for threads that it has opened itself, not in the panes.
    Reflect.deleteProperty(runtime.send, "getThreadTab");
    prepare(runtime);
    for (const store of [thread, panes, agents, unread]) {
      store.init();
      onTestFinished(() => store.close());
    }
    const { chat } = panes;
    await until(
      () => unread.hasSynced && Boolean(chat.tab?.content && thread.list.itemOf(chat.tab.threadId)),
    );
    const create = () => agents.createConversation(agents.spaceAssistant?.id ?? "");
    return Object.assign(runtime, { create });
  };
  return { ...conversation, openPage };
}
