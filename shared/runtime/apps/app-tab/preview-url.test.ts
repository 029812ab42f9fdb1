/*
 * Checks which scheme, host and port buildPreviewUrl derives from the address of the service, and
 * that the token is escaped.
 */
import { expect, test } from "vitest";
import { buildPreviewUrl } from "./preview-url.ts";

const appId = "0f8fad5b-d9cb-469f-a165-70867728950e";

// 172.32 lies just past the private range, which ends at 172.31, and 100.127 is the last of its
// range.
test.each([
  ["http://127.0.0.1:4010", `http://my-app-${appId}.localhost:4010`],
  [`https://${import.meta.env.DEV_API_HOST}`, `https://my-app-${appId}.tunnel-dev`],
  ["http://192.168.1.20:8000", `https://my-app-${appId}.tunnel-local`],
  ["http://100.127.0.1", `https://my-app-${appId}.tunnel-local`],
  ["http://172.32.0.1", `https://my-app-${appId}.tunnel`],
  ["https://api.tovane.example", `https://my-app-${appId}.tunnel`],
])("the service at %s shows previews below %s", (apiBaseUrl, start) => {
  const url = buildPreviewUrl({ apiBaseUrl, appId, componentName: " My App!!", token: "a&b" });
  const domain = start.startsWith("https") ? `.${import.meta.env.SERVICE_APP_DOMAIN}` : "";
  expect(url).toBe(`${start}${domain}/?tovane_preview_token=a%26b`);
});
