import { expect, onTestFinished, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import { testRuntime } from "../../testing.ts";
import { DeviceSpaces } from "./device-spaces.ts";

test("the spaces of this device are remembered for who signs out, but not an unsynced database's", () => {
  const updateComputerSpaces = vi.fn(async () => {});
  let deliver: (rows: SqlRow[]) => void = () => {};
  const spaces = new DeviceSpaces(
    testRuntime({
      accounts: { getComputerSpaces: () => [], updateComputerSpaces },
      computer: { deviceComputerId: "here", computerSpaces: [], syncComputerSpaces: () => {} },
      db: {
        watchRows(_sql: string, _params: unknown, onRows: typeof deliver) {
          deliver = onRows;
          return () => {};
        },
      },
      session: { activeSession: null },
    }),
  );
  spaces.init();
  onTestFinished(() => spaces.close());
  deliver([]);
  expect(updateComputerSpaces).not.toHaveBeenCalled();
  deliver([{ id: "home", name: "Home", created_at: 1, updated_at: 1 }]);
  expect(updateComputerSpaces.mock.calls).toMatchObject([["here", [{ name: "Home" }]]]);
});
