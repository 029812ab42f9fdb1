/*
 * Sample fields for the account panels, grouped by the key of the panel. An entry pairs the
 * options of the panel's frame with named variants of its fields, and the component type passed to
 * panelSample ties those fields to the real panel. The components are imported as types, so
 * loading this module does not load them. Variants spread a shared base first and then override
 * it, since the later field wins.
 */
import type { AccountGateFields } from "#shared/types/account-panels.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { AccountGate } from "../../overlay/account-gate/account-gate.tsx";
import type { AuthLogin } from "../../overlay/account-gate/auth-login.tsx";
import type { SignOut } from "../../overlay/account-gate/sign-out.tsx";
import type { InviteMember } from "../../overlay/dialogs/invite-member.tsx";
import { panelSample } from "./panel-sample.ts";

/**
 * Spread into both the gate and the login samples. The const assertion keeps step as the literal
 * "email" instead of a plain string.
 */
const signIn = {
  step: "email",
  email: "",
  code: "",
  error: null,
  canContinueWithApple: true,
  canContinueWithGoogle: true,
} as const;

/**
 * One account has two spaces, one of them with an overlong name; the other has none, which covers
 * the empty list.
 */
export const accountFields: AccountGateFields = {
  ...signIn,
  view: "picker",
  hasAccounts: true,
  accounts: [
    {
      id: "ada",
      email: "ada@example.com",
      spaces: [
        { id: "engine", name: "Analytical Engine" },
        { id: "notes", name: "Notes on a memoir, with a name too long for its row" },
      ],
    },
    { id: "charles", email: "charles@example.com", spaces: [] },
  ],
  isLoading: false,
};

/**
 * The wrong-code variant has to move step to "code" along with the error, because the base it
 * spreads still stands at "email".
 */
export const accountPanels = {
  [PanelContentKey.AccountGate]: panelSample<typeof AccountGate>(
    { kind: "modal", maxWidth: 400 },
    {
      "choice of a space": accountFields,
      "sign-in that a feature asked for": {
        ...accountFields,
        view: "login",
        promptTitle: "Sign in to send this",
        promptSubtitle: "What you wrote stays here.",
      },
    },
  ),
  [PanelContentKey.AuthLogin]: panelSample<typeof AuthLogin>(
    { kind: "modal", maxWidth: 400 },
    {
      address: { ...signIn, loading: false },
      "wrong code": {
        ...signIn,
        step: "code",
        email: "ada@example.com",
        code: "123456",
        error: "Wrong or expired code",
        loading: false,
      },
    },
  ),
  [PanelContentKey.SignOut]: panelSample<typeof SignOut>(
    { kind: "modal", maxWidth: 380 },
    {
      question: {},
      "of a computer": { allowComputerDisconnect: true },
      sending: { isSending: true },
      "with losses": { messages: 2, changes: 1, drafts: 1, typedPages: ["Guest book"] },
      "with a broken database": { isUnreadable: true },
    },
  ),
  [PanelContentKey.InviteMember]: panelSample<typeof InviteMember>(
    { kind: "modal", maxWidth: 420 },
    {
      empty: { inviting: false, error: null },
      busy: { inviting: true, error: null },
      refused: { inviting: false, error: "ada@example.com is a member already." },
    },
  ),
};
