/*
 * Follows one card's tooltip from no figures, through loaded ones, to the computer going offline.
 */
import { expect, test } from "vitest";
import { openTestPanel } from "../panel/testing.ts";
import { computerStatusTooltip } from "./status-tooltip.ts";

const gb = 1024 ** 3;

test("an online computer tells how busy it is, which is asked at most every ten seconds", async () => {
  const { panel, requests, changeRow } = await openTestPanel(() => ({
    cpu: { loadPercent: 7 },
    memory: { usedBytes: gb / 2, totalBytes: 1.5 * gb },
    disk: [{ usedBytes: 30 * gb, totalBytes: 40 * gb }],
  }));
  changeRow({ connection_state: "online" });
  const [card] = panel.cards;
  const text = () => card && computerStatusTooltip(card);
  expect(text()).toBe("Online");
  await panel.actions.setup.loadStats("c");
  // Comes right after the first, so it must send no request.
  await panel.actions.setup.loadStats("c");
  // 0.5 of 1.5 GB is 33%, and 30 of 40 GB is 75% with 10 GB left.
  expect(text()).toBe("Online\nCPU 7% · RAM 33% (512 MB / 1.5 GB)\nDisk 75% (10.0 GB free)");
  expect(requests).toEqual(["GET /spaces/home/computers/c/stats"]);
  // The figures loaded before must not outlive the connection.
  changeRow({ connection_state: "offline" });
  expect(text()).toBe("Offline");
});
