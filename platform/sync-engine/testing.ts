import type { SyncConnector } from "#shared/sync/engine.ts";
import { idempotencyHeader } from "#shared/sync/upload.ts";
import { openNodeSocket } from "./node/surroundings.ts";
import type { SocketEvents, Surroundings, SyncSocket } from "./surroundings.ts";

interface Timer {
  due: number;
  run(): void;
}

/** Surroundings whose time only the test moves. The network is the real one unless a test replaces it. */
export class TestSurroundings implements Surroundings {
  time = Date.UTC(2026, 0, 1);
  private readonly timers = new Set<Timer>();

  now() {
    return this.time;
  }

  random() {
    return 0.5;
  }

  soon(run: () => void) {
    setImmediate(run);
  }

  after(delayMs: number, run: () => void) {
    const timer = { due: this.time + delayMs, run };
    this.timers.add(timer);
    return () => {
      this.timers.delete(timer);
    };
  }

  openSocket(url: string, events: SocketEvents): SyncSocket {
    return openNodeSocket(url, events);
  }

  /** Lets time pass; what becomes due on the way runs in its order. */
  advance(ms: number) {
    const end = this.time + ms;
    while (true) {
      const due = [...this.timers].filter((timer) => timer.due <= end);
      const next = due.sort((a, b) => a.due - b.due)[0];
      if (!next) break;
      this.timers.delete(next);
      this.time = Math.max(this.time, next.due);
      next.run();
    }
    this.time = end;
  }
}

/** Lets everything run that is ready to. */
export async function settle() {
  for (let turn = 0; turn < 5; turn++) await new Promise((resolve) => setImmediate(resolve));
}

/** Waits for something that the network or another process brings about. */
export async function until(condition: () => boolean | Promise<boolean>) {
  const end = performance.now() + 10_000;
  while (!(await condition())) {
    if (performance.now() > end) throw new Error(`This never came about: ${condition}`);
    await new Promise((resolve) => setImmediate(resolve));
  }
}

/** Lets a database sync as a signed-in user, with the plainest upload there is. */
export function connectorFor(url: string, user: { sessionToken: string }): SyncConnector {
  const fetchCredentials = async () => {
    const headers = { Authorization: `Bearer ${user.sessionToken}` };
    const answer = await fetch(`${url}/auth/token`, { headers });
    if (!answer.ok) throw new Error(`The service answered ${answer.status}`);
    const { token } = await answer.json();
    return { endpoint: url, token };
  };
  return {
    fetchCredentials,
    async uploadData(database) {
      const transaction = await database.getNextCrudTransaction();
      if (!transaction) return;
      const { token } = await fetchCredentials();
      const answer = await fetch(`${url}/sync`, {
        method: "POST",
        headers: {
          Authorization: `Bearer ${token}`,
          "Content-Type": "application/json",
          [idempotencyHeader]: transaction.idempotencyKey,
        },
        body: JSON.stringify({
          ops: transaction.crud.map(({ op, table, id, opData }) => ({
            op,
            table,
            id,
            data: opData,
          })),
        }),
      });
      if (!answer.ok) throw new Error(`The service answered ${answer.status}`);
      await transaction.complete();
    },
  };
}
