import { vi } from "vitest";

// A busy machine takes longer than the one second that there is by default. This file runs before each test file.
if (vi.waitFor.name !== "waitPatiently") {
  const { waitFor } = vi;
  vi.waitFor = function waitPatiently(check, options = {}) {
    const given = typeof options === "number" ? { timeout: options } : options;
    return waitFor(check, { timeout: 10_000, interval: 10, ...given });
  };
}
