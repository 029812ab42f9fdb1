import { once } from "node:events";
import { connect, createServer, type Socket } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { packet, query } from "./packets.ts";
import { PostgresClient } from "./postgres-client.ts";
import type { SharedPostgres } from "./shared-postgres.ts";

test("a client that stays silent in its turn has to go once others wait", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const server = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const other = connect(server.address() as { port: number });
  const [socket]: Socket[] = await once(server, "connection");

  const inTransaction = packet("Z", "T");
  const endTurn = vi.fn();
  const postgres = {
    isWanted: false,
    temporaryTables: new Set(),
    takeTurn: async () => endTurn,
    receive: async () => false,
    ask: async () => inTransaction,
  };
  const options = { mark: "1:", settings: {} };
  const client = new PostgresClient(
    socket as Socket,
    postgres as unknown as SharedPostgres,
    options,
    () => {},
  );
  other.write(query("BEGIN"));
  expect((await once(other, "data"))[0]).toEqual(inTransaction);

  vi.advanceTimersByTime(60_000);
  expect(socket?.destroyed).toBe(false);
  postgres.isWanted = true;
  vi.advanceTimersByTime(1000);
  expect(String((await once(other, "data"))[0])).toContain("25P03");
  await client.left;
  expect(endTurn).toHaveBeenCalledOnce();
});
