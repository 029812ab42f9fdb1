// @vitest-environment happy-dom
import { act, type ReactElement } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AccountGateFields } from "#shared/types/account-panels.ts";
import { AccountGate } from "./account-gate.tsx";
import { AuthLogin } from "./auth-login.tsx";
import { SignOut } from "./sign-out.tsx";

/**
 * Both are made anew for each test. The panels report to heard through onAction, and nothing
 * answers unless the test draws again with other props.
 */
let root: Root;
let heard: unknown[];
const onAction = (action: unknown) => heard.push(action);

beforeEach(() => {
  // React wants this flag wherever act is used, and warns without it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  heard = [];
  root = createRoot(document.body.appendChild(document.createElement("div")));
});

afterEach(() => {
  act(() => root.unmount());
  document.body.replaceChildren();
  vi.unstubAllGlobals();
});

/**
 * The starting point of the form tests: one account with a space, one without, and an empty email
 * step.
 */
const fields: AccountGateFields = {
  view: "login",
  hasAccounts: true,
  accounts: [
    { id: "anna", email: "anna@test.example", spaces: [{ id: "home", name: "Home" }] },
    { id: "ben", email: "ben@test.example", spaces: [] },
  ],
  step: "email",
  email: "",
  code: "",
  error: null,
  isLoading: false,
  canContinueWithApple: false,
  canContinueWithGoogle: false,
};

/**
 * Drawing again goes to the same root, so a component of the same type keeps its state between two
 * calls. Several tests rely on that.
 */
const draw = (panel: ReactElement) => act(() => root.render(panel));
const drawGate = (changed: Partial<AccountGateFields>) =>
  draw(<AccountGate {...fields} {...changed} onAction={onAction} />);

const buttons = () => Array.from(document.querySelectorAll("button"));
const input = () => document.querySelector("input") as HTMLInputElement;

/**
 * Compares only the end of the text, since other content may stand before the label. If no button
 * matches, nothing is clicked and nothing fails here; it shows only in what was heard.
 */
function click(label: string) {
  act(() =>
    buttons()
      .find(({ textContent }) => textContent.endsWith(label))
      ?.click(),
  );
}

/**
 * React puts a value setter of its own on the input to track changes. Assigning through it would
 * make the event look like no change, so the prototype's setter is called instead.
 */
function type(text: string) {
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(input(), text);
  act(() => void input().dispatchEvent(new Event("input", { bubbles: true })));
}

test("keeps what is typed while the opener's answers lag, and takes a value of its own", () => {
  drawGate({});
  for (const text of ["a", "an", "ann"]) type(text);
  // This is the late answer to the first key. It is still awaited, so "ann" stays, and "an" and
  // "ann" are awaited from here on.
  drawGate({ email: "a" });
  expect(input().value).toBe("ann");
  drawGate({ email: "ann" });
  // The answer "ann" used up all that was awaited, so this "a" is no echo but a value set by the
  // opener, and the field takes it.
  drawGate({ email: "a" });
  expect(input().value).toBe("a");
  expect(heard.at(-1)).toEqual({ type: "set-email", value: "ann" });

  drawGate({ step: "code", code: "123456" });
  // The seventh digit is cut off before the text is compared. What is left equals the field's
  // text, so nothing is sent and React puts the old value back into the input.
  type("1234567");
  expect(input().value).toBe("123456");
});

// Each row gives the changed fields, the title and the buttons in order. An empty email turns
// Continue off, a prompt title counts only in the email step, and an empty code offers the email
// app in place of Verify.
test.each<[Partial<AccountGateFields>, string, string[]]>([
  [{ view: "picker", hasAccounts: false }, "Sign in", ["Continue (off)"]],
  [{ email: "a", promptTitle: "To share" }, "To share", ["Back", "Continue"]],
  [
    { email: "a", isLoading: true, canContinueWithGoogle: true },
    "Sign in",
    ["Continue with Google (off)", "Back", "Sending... (off)"],
  ],
  [{ step: "code", promptTitle: "To share" }, "Enter code", ["Back", "Open email app"]],
  [{ step: "code", code: "1", hasAccounts: false }, "Enter code", ["Back", "Verify"]],
  [{ step: "code", code: "1", isLoading: true }, "Enter code", ["Back", "Verifying... (off)"]],
])("the form for %j", (changed, title, labels) => {
  drawGate(changed);
  expect(document.querySelector("h1")?.textContent).toBe(title);
  expect(buttons().map((b) => b.textContent + (b.disabled ? " (off)" : ""))).toEqual(labels);
});

test("tells which space or account was chosen", () => {
  drawGate({ view: "picker" });
  for (const label of ["Home", "Sign in to load spaces", "Add user account"]) click(label);
  expect(heard).toEqual([
    { type: "select-space", userId: "anna", spaceId: "home" },
    { type: "start-login", userId: "ben" },
    { type: "start-login" },
  ]);
});

// Back in the code step returns to the email step, while Back in the email step closes the panel,
// as there is no list of accounts behind it.
test("leaves the plain sign-in by its first step's Back", () => {
  for (const step of ["code", "email"] as const) {
    draw(<AuthLogin {...fields} step={step} loading={false} onAction={onAction} />);
    click("Back");
  }
  expect(heard).toEqual([{ type: "back" }, { type: "close" }]);
});

test("disconnects the computer only where that is offered and checked", () => {
  draw(<SignOut allowComputerDisconnect onAction={onAction} />);
  click("Log out");
  act(() => input().click());
  click("Log out");
  // The box is still checked in the state that the component keeps. As the option is no longer
  // offered, false must be sent all the same.
  draw(<SignOut onAction={onAction} />);
  click("Log out");
  expect(heard).toEqual(
    [false, true, false].map((disconnectComputer) => ({ type: "sign-out", disconnectComputer })),
  );
});

test("says what would be lost with a log-out", () => {
  draw(<SignOut messages={2} changes={1} onAction={onAction} />);
  expect(document.body.textContent).toContain("2 messages and 1 change could not be sent");
  // The second half of a double click on "Log out", which stood in the same place.
  const second = new MouseEvent("click", { bubbles: true, detail: 2 });
  // A detail of 2 marks the second click of a double click. The last button is the one that logs
  // out, and the guard has to swallow this click before it gets there.
  act(() => void buttons().at(-1)?.dispatchEvent(second));
  expect(heard).toEqual([]);
  click("Log out anyway");
  expect(heard).toHaveLength(1);
});
