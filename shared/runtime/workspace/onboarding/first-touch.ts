import { isRecord } from "../../../json.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readJson } from "../../ground/storage/read-json.ts";

/** How the user came to the product's site, which leaves this for all windows; null for any other shape. */
export function readFirstTouch({ baseStorage, env }: AppRuntime) {
  const { landingUrl, referrer, utm, at } =
    readJson(baseStorage, `tovane:${env}:first-touch`) ?? {};
  const isText = (value: unknown) => typeof value === "string";
  const isSound =
    isText(landingUrl) &&
    (referrer === null || isText(referrer)) &&
    isRecord(utm) &&
    Object.values(utm).every(isText) &&
    typeof at === "number";
  return isSound ? { landingUrl, referrer, utm, at } : null;
}
