/*
 * Calls the handshake's answer method directly with made-up message events, so no page or listener
 * is needed. A mock postMessage stands for the asking frame, and its first call, or the lack of
 * one, shows whether a token was given. Only Date is faked, which is enough to step past one
 * token's lifetime.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { SERVICE_APP_DOMAIN } from "../../../build-settings/public-addresses.ts";
import { AppIdentityHandshake } from "./app-identity-handshake.ts";

const id = "0a1b2c3d-0000-4000-8000-00000000abcd";
const ready = { type: "tovane-loader-ready" };

test("only the frame of an app learns that app's token, and only while it holds", () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const handshake = new AppIdentityHandshake();
  const ask = (origin: string, data: unknown = ready) => {
    const postMessage = vi.fn();
    handshake.answer({ data, origin, source: { postMessage } as unknown as Window });
    return postMessage.mock.calls[0];
  };
  // An upper-case origin must still find the id that was registered in lower case.
  const ofInstall = `https://tovane-${id.toUpperCase()}.${SERVICE_APP_DOMAIN}`;
  const ofSlug = `https://shop.${SERVICE_APP_DOMAIN}`;
  handshake.register(id, "one", 1000);
  handshake.register(`host:shop.${SERVICE_APP_DOMAIN}`, "two", 2000);
  expect(ask(ofInstall)).toEqual([
    { type: "tovane-app-identity", token: "one" },
    { targetOrigin: ofInstall },
  ]);
  expect(ask(ofSlug)?.[0].token).toBe("two");
  const others = ["https://shop.example", `https://${id}.example`, `https://tovane-${id}.example`];
  for (const origin of ["null", `https://api.${SERVICE_APP_DOMAIN}`, ...others]) {
    expect(ask(origin)).toBeUndefined();
  }
  expect(ask(ofSlug, "tovane-loader-ready")).toBeUndefined();

  // The first token's 1000 ms are now exactly over, which counts as expired; the second has 1000
  // ms left.
  vi.setSystemTime(Date.now() + 1000);
  expect(ask(ofInstall)).toBeUndefined();
  expect(ask(ofSlug)).toBeDefined();
  handshake.clear();
  expect(ask(ofSlug)).toBeUndefined();
});
