/*
 * Runs one table of addresses through both routing functions, with tovane-local as this
 * environment's scheme. Each row sets the answer for an address that the system hands in beside
 * the answer for one opened from within. They differ for other programs' addresses, which may go
 * out but not come in, and for unknown links of the own scheme.
 */
import { expect, test } from "vitest";
import { classifyIncomingUrl, routeShellUrl } from "./url-routing.ts";

/**
 * Only the origin is kept, so a path or closing slash in the variable can't double the slash in
 * the rows below.
 */
const client = new URL(import.meta.env.WEB_ORIGIN).origin;

/** From outside, and from within the program. */
test.each([
  ["https://web.example/?a=1#b", "tab", "tab"],
  [`${client}/ref/settings/profile`, "client", "client"],
  [`${client}/spaces/home/fs/a.md`, "tab", "tab"],
  ["tovane-local://thread/a", "client", "client"],
  ["tovane-local://nothing/a", "client", "nowhere"],
  ["tovane-dev://settings", "nowhere", "nowhere"],
  ["tovane-mount://folder/a.html", "nowhere", "nowhere"],
  ["mailto:a@b.example", "nowhere", "system"],
  ["chat-app://room/1", "nowhere", "system"],
  ["file:///etc/passwd", "nowhere", "nowhere"],
  ["SMB://host/share", "nowhere", "nowhere"],
  [" java\nscript:alert(1)", "nowhere", "nowhere"],
  ["data:text/html,a", "nowhere", "nowhere"],
  ["blob:https://web.example/1", "nowhere", "nowhere"],
  ["about:blank", "nowhere", "nowhere"],
  ["no address", "nowhere", "nowhere"],
])("%s leads from outside to %s, from within to %s", (url, incoming, inner) => {
  expect(classifyIncomingUrl(url, "tovane-local")).toBe(incoming);
  expect(routeShellUrl(url, "tovane-local")).toBe(inner);
});
