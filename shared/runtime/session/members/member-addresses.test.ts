/*
 * Leads one `MemberAddresses` through a join, a failed request, two reconnects, a change of space
 * and an emptied list. The order matters: each step builds on the addresses and the call count
 * that the last one left.
 */
import { action, observable } from "mobx";
import { expect, test, vi } from "vitest";
import { type FakeStores, testRuntime } from "../../testing.ts";
import { MemberAddresses } from "./member-addresses.ts";

test("only an admin asks for addresses: for each space, for who joins, and again once the service answers", async () => {
  const space = observable({ currentSpaceId: "a" });
  const members = observable.array<string>();
  let reconnect = () => {};
  const onConnected = (listener: () => void) => {
    reconnect = listener;
    return () => {};
  };
  const emailOf = (userId: string) => `${userId}@${space.currentSpaceId}`;
  const get = vi.fn(async () => {
    return Response.json({
      members: members.map((userId) => ({ userId, email: emailOf(userId) })),
    });
  });
  const stores = { api: { rpc: { get } }, broadcast: { onConnected }, space };
  const addresses = new MemberAddresses(testRuntime(stores as unknown as FakeStores), () =>
    members.slice(),
  );
  const known = () => [...addresses.known.values()];
  expect(get).not.toHaveBeenCalled();
  const setMembers = action((...ids: string[]) => void members.replace(ids));
  setMembers("anna");
  await vi.waitFor(() => expect(known()).toEqual(["anna@a"]));

  // Only the next request fails. The map then keeps anna alone, so the reconnect finds ben missing
  // and asks again.
  get.mockRejectedValueOnce(new Error("No network"));
  setMembers("anna", "ben");
  await vi.waitFor(() => expect(get).toHaveBeenCalledTimes(2));
  reconnect();
  await vi.waitFor(() => expect(known()).toEqual(["anna@a", "ben@a"]));
  // Nobody is missing now, so the count stays at three: the first load, the failed one and the
  // repeat.
  reconnect();
  expect(get).toHaveBeenCalledTimes(3);

  action(() => {
    space.currentSpaceId = "b";
  })();
  await vi.waitFor(() => expect(known()).toEqual(["anna@b", "ben@b"]));
  // An empty list loads without an await, so the map is empty at once.
  setMembers();
  expect(known()).toEqual([]);
  addresses.close();
});
