import { once } from "node:events";
import { connect, createServer, type Socket } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { packet, query } from "./packets.ts";
import { PostgresClient } from "./postgres-client.ts";
import { yieldsSetting } from "./postgres-orders.ts";
import type { SharedPostgres } from "./shared-postgres.ts";

/** One end of a line, and the client that Postgres sees at the other. */
async function meet(answer: Promise<Buffer>, settings = {}) {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const server = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const other = connect(server.address() as { port: number });
  onTestFinished(() => void other.destroy());
  const [socket]: Socket[] = await once(server, "connection");

  const endTurn = vi.fn();
  const onStuck = vi.fn();
  const ask = vi.fn(() => answer);
  const postgres = {
    isWanted: false,
    restarts: 0,
    temporaryTables: new Set(),
    takeTurn: async () => endTurn,
    receive: async () => false,
    ask,
  };
  const client = new PostgresClient(
    socket as Socket,
    postgres as unknown as SharedPostgres,
    { mark: "1:", settings },
    onStuck,
  );
  return { ask, client, endTurn, onStuck, other, postgres, socket };
}

test("a client that stays silent in its turn has to go once others wait", async () => {
  const inTransaction = packet("Z", "T");
  const { client, endTurn, other, postgres, socket } = await meet(Promise.resolve(inTransaction));
  other.write(query("BEGIN"));
  expect((await once(other, "data"))[0]).toEqual(inTransaction);

  vi.advanceTimersByTime(60_000);
  expect(socket?.destroyed).toBe(false);
  postgres.isWanted = true;
  // The first of many rows.
  other.write(packet("d", "tea\n"));
  await once(socket as Socket, "data");
  vi.advanceTimersByTime(9000);
  expect(socket?.destroyed).toBe(false);
  vi.advanceTimersByTime(1000);
  expect(String((await once(other, "data"))[0])).toContain("25P03");
  await client.left;
  expect(endTurn).toHaveBeenCalledOnce();
});

test.each([
  ["of the agent, while others wait,", { [yieldsSetting]: "on" }, true, 60_000],
  ["of the agent, alone,", { [yieldsSetting]: "on" }, false, 900_000],
  ["of anybody else", {}, true, null],
])("a statement %s ends in time", async (_name, settings, isWanted, limitMs) => {
  const { ask, onStuck, other, postgres } = await meet(new Promise(() => {}), settings);
  postgres.isWanted = isWanted;
  other.write(query("SELECT 1"));
  await vi.waitFor(() => expect(ask).toHaveBeenCalled());
  vi.advanceTimersByTime((limitMs ?? 10_000_000) - 5_000);
  expect(onStuck).not.toHaveBeenCalled();
  vi.advanceTimersByTime(10_000);
  expect(onStuck).toHaveBeenCalledTimes(limitMs ? 1 : 0);
});

test("a cancelled statement ends, also when its client has gone and nobody waits", async () => {
  const { ask, client, onStuck, other, socket } = await meet(new Promise(() => {}));
  other.write(query("UPDATE goods SET price = 0"));
  await vi.waitFor(() => expect(ask).toHaveBeenCalled());
  client.cancel();
  other.destroy();
  await once(socket as Socket, "close");
  vi.advanceTimersByTime(10_000);
  expect(onStuck).toHaveBeenCalledOnce();
});
