import { afterEach, expect, test, vi } from "vitest";
import { EngineAdblock } from "./adblock.ts";

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test("what replaces refused scripts comes from one commit, which stays as it is", async () => {
  vi.stubEnv("https_proxy", "");
  const asked = vi.spyOn(globalThis, "fetch").mockResolvedValue(new Response("{}"));
  await new EngineAdblock({} as never, {} as never, {} as never).fetchResources();
  const [[address] = []] = asked.mock.calls;
  expect(String(address)).toMatch(/\/[\da-f]{40}\/.*\/resources\.json$/);
});
