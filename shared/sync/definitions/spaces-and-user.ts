/*
 * Declares the streams that reach a client without being asked for: its spaces and memberships,
 * computers, live sessions and settings. Each spec spreads its head from heads.ts and adds
 * policies and queries. These two lists are matched by position, so a table added to one needs its
 * entry at the same place in the other. The queries are bounded by user_spaces, the common table
 * that each spec brings along, by the caller's user id, or by both.
 */
import { SYNC_SCHEMA } from "../schema.ts";
import { streamHeads } from "./heads.ts";
import {
  type SyncStreamSpec,
  selectOfSpaces,
  selectOwn,
  syncSql,
  tablePolicy,
  USER_SPACES_CTE,
} from "./stream.ts";

/**
 * Named one by one, so that a column of the service that the schema lacks is not sent. The id
 * stands in front because the schema's columns leave it out, as columnsOf also assumes.
 */
const spaceColumns = ["id", ...Object.keys(SYNC_SCHEMA.spaces.columns)].join(", ");

/**
 * A space is matched by its own id, which is why selectOfSpaces, with its condition on space_id,
 * does not serve here.
 */
export const spaceInfo: SyncStreamSpec = {
  ...streamHeads.spaceInfo,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [tablePolicy("spaces", "firstOpen", "The space list is needed on open.")],
  queries: [
    syncSql(`SELECT ${spaceColumns} FROM spaces WHERE id IN (SELECT space_id FROM user_spaces)`),
  ],
};

/**
 * Bounded by space and not by user, so the rows of other members of those spaces come too.
 */
export const userSpacesStream: SyncStreamSpec = {
  ...streamHeads.userSpacesStream,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [
    tablePolicy("user_space_memberships", "firstOpen", "The user's roles are needed on open."),
  ],
  queries: [selectOfSpaces("user_space_memberships")],
};

/**
 * A computer holds a list of spaces, so one overlap is enough: with space_ids of A and B it
 * reaches a caller who is only in B. A browser session leaves the stream once ended_at is set.
 * That condition can be appended because selectOfSpaces ends in a plain WHERE.
 */
export const computerRegistry: SyncStreamSpec = {
  ...streamHeads.computerRegistry,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [
    tablePolicy(
      "computers",
      "firstOpen",
      "Current computer rows render online/offline and ownership state.",
    ),
    tablePolicy("computer_space_memberships", "firstOpen", "Small current configuration."),
    tablePolicy("browser_profiles", "firstOpen", "Small current configuration."),
    tablePolicy("browser_sessions", "firstOpen", "Only sessions that still run are current."),
  ],
  queries: [
    syncSql("SELECT * FROM computers WHERE space_ids && (SELECT space_id FROM user_spaces)"),
    selectOfSpaces("computer_space_memberships"),
    selectOfSpaces("browser_profiles"),
    syncSql(`${selectOfSpaces("browser_sessions").sql} AND ended_at IS NULL`),
  ],
};

/**
 * Nothing here filters on state, unlike browser_sessions above: a row stays with clients for as
 * long as it exists in one of their spaces.
 */
export const computerLiveState: SyncStreamSpec = {
  ...streamHeads.computerLiveState,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [
    tablePolicy("terminal_sessions", "firstOpen", "Small current state."),
    tablePolicy(
      "thread_subscriptions",
      "firstOpen",
      "AI watch list is current state; feeds the header chip.",
    ),
    tablePolicy("live_sessions", "firstOpen", "Small current state."),
    tablePolicy("browser_windows", "firstOpen", "Small current state."),
    tablePolicy("browser_tabs", "firstOpen", "Small current state."),
  ],
  queries: [
    selectOfSpaces("terminal_sessions"),
    selectOfSpaces("thread_subscriptions"),
    selectOfSpaces("live_sessions"),
    selectOfSpaces("browser_windows"),
    selectOfSpaces("browser_tabs"),
  ],
};

/**
 * Settings follow the user alone, whatever the space. The other tables also need a space of the
 * caller, so their rows stop syncing when the user leaves it.
 */
export const userSettings: SyncStreamSpec = {
  ...streamHeads.userSettings,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [
    tablePolicy("settings", "firstOpen", "Settings are needed on open."),
    tablePolicy("browser_extensions", "firstOpen", "Small current configuration."),
    tablePolicy("browser_extension_preferences", "firstOpen", "Small current configuration."),
    tablePolicy("browser_adblock_preferences", "firstOpen", "Small current configuration."),
  ],
  queries: [
    syncSql("SELECT * FROM settings WHERE user_id = auth.user_id()"),
    selectOwn("browser_extensions"),
    selectOwn("browser_extension_preferences"),
    selectOwn("browser_adblock_preferences"),
  ],
};
