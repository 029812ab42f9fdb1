/*
 * Pins down the settings built from an identity and the call chosen for each view, by comparing
 * whole results, so an extra key with a value fails as well.
 */
import { expect, test } from "vitest";
import { bootSettings, viewCall } from "./messenger-calls.ts";

const anna = {
  ...{ appId: "local000", userId: "anna", name: "Anna", email: "a@b.test", userJwt: "jwt" },
  ...{ spaceId: "home", spaceName: "Home", env: "local" },
};

test("names the user by the token, else by the address, and leaves out what is not known", () => {
  const always = {
    ...{ app_id: "local000", api_base: "http://support.localhost", user_id: "anna", name: "Anna" },
    hide_default_launcher: true,
  };
  const settingsOf = (changes: object) =>
    bootSettings({ ...anna, ...changes }, "http://support.localhost");
  const company = { id: "home", name: "Home" };
  expect(settingsOf({})).toEqual({
    ...always,
    ...{ intercom_user_jwt: "jwt", company, tovane_env: "local" },
  });
  expect(settingsOf({ userJwt: "", spaceId: undefined, env: "" })).toEqual({
    ...always,
    email: "a@b.test",
  });
});

// The id goes in as text and comes out as a number; without one, showConversation falls back to
// show.
test.each([
  [{ action: "showConversation", conversationId: "12" }, ["showConversation", 12]],
  [{ action: "showConversation" }, ["show"]],
  [{ action: "showMessages" }, ["showMessages"]],
] as const)("asks for %j", (view, call) => {
  expect(viewCall(view)).toEqual(call);
});
