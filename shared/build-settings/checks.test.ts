import { expect, test } from "vitest";
import { assertDesktopEndpoints, assertStorageBucket, requireBuildSetting } from "./checks.ts";
import { publicObjectUrl } from "./public-addresses.ts";

const dev = `https://${import.meta.env.DEV_API_HOST}`;
const local = `https://${import.meta.env.LOCAL_API_HOST}`;
const prod = "https://api.tovane.example";

test.each([
  ["prod", prod, prod, null],
  ["prod", prod, "http://localhost:4680", "Prod desktop build cannot use local/dev endpoints: "],
  ["prod", dev, prod, "Prod desktop build cannot use local/dev endpoints: "],
  ["prod", "https://notlocalhost.example", prod, null],
  ["dev", dev, dev, null],
  ["dev", dev, "ws://127.0.0.1:4680/sync", "Dev desktop build cannot use local endpoints: "],
  ["dev", local, dev, "Dev desktop build cannot use local endpoints: "],
  ["local", "/", "http://localhost:1", null],
])("guards the endpoints of a %s build: %s, %s", (env, apiUrl, syncUrl, failure) => {
  const check = () => assertDesktopEndpoints(env, apiUrl, syncUrl);
  if (failure) expect(check).toThrow(`${failure}${apiUrl} ${syncUrl}`);
  else expect(check).not.toThrow();
});

test("names the setting that is missing or belongs to another environment", () => {
  expect(() => requireBuildSetting("API_URL", "")).toThrow("API_URL is required");
  expect(() => assertStorageBucket("dev", "tovane-drive-prod")).toThrow(
    "STORAGE_BUCKET_NAME expected tovane-drive-dev, got tovane-drive-prod",
  );
});

test("builds public object addresses without the endpoint's scheme", () => {
  expect(publicObjectUrl("logos/a.png")).toBe(
    "https://tovane-drive-local.storage.tovane.example/logos/a.png",
  );
});
