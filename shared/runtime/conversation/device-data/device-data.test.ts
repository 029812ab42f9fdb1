/*
 * Runs the location and health modules on a test runtime with a replaced session, location source
 * and visibility hook, and checks what they answer without a user or without support.
 */
import { expect, test, vi } from "vitest";
import type { DeviceLocation } from "../../ground/page/device-location.ts";
import { testRuntime } from "../../testing.ts";

test("asks for the location only for a user, and keeps the last one that it got", async () => {
  const session = { user: null as { id: string; email: string } | null };
  const runtime = testRuntime({ session });
  const reading = { latitude: 52.5 } as DeviceLocation;
  const fetchLocation = vi.fn<() => Promise<DeviceLocation | null>>(async () => reading);
  let show = () => {};
  runtime.fetchDeviceLocation = fetchLocation;
  runtime.onBecameVisible = (listener) => {
    show = listener;
    return null;
  };
  // With no user, init only registers the listener and sets no timer.
  runtime.location.init();
  expect(fetchLocation).not.toHaveBeenCalled();

  session.user = { id: "anna", email: "" };
  show();
  // The call to show has already used the default answer, so these two apply to the refreshes
  // below: one null, one rejection. Neither may overwrite the reading.
  fetchLocation.mockResolvedValueOnce(null).mockRejectedValueOnce(new Error("denied"));
  await runtime.location.refreshReading();
  await runtime.location.refreshReading();
  expect(runtime.location.reading).toBe(reading);
});

test("answers for each health entry that it is not supported", async () => {
  const { health } = testRuntime();
  expect(await health.writeSamples([{ marker: "steps" }, { marker: "weight" }])).toMatchObject({
    results: [{ index: 0 }, { index: 1, marker: "weight", ok: false, error: "not_supported" }],
    unsupported: [{ marker: "steps", reason: "not_supported", platform: "unsupported" }, {}],
  });
  expect(await health.readAggregated({ markers: [], weekStartsOn: 0 })).toMatchObject({
    timezone: "UTC",
    weekStartsOn: 0,
  });
});
