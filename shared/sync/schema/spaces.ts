/*
 * Declares the synced tables for spaces, their members and invitations, a user's settings, and the
 * keys, policies and limits of a space. Most are reached by `space_id`, which is why `by_space`
 * recurs; `settings` belongs to a user instead.
 */
import { integer, syncedTable, text } from "./table.ts";

/**
 * The write catalogue admits no DELETE here, so a device can only mark a space through
 * `deleted_at`.
 */
export const spaces = syncedTable({
  name: text,
  identifier: text,
  logo_path: text,
  deleted_at: integer,
  cleanup_attempts: integer,
  created_at: integer,
  updated_at: integer,
});

/**
 * One index for each direction: the members of a space, and the spaces of a user.
 */
export const user_space_memberships = syncedTable(
  { space_id: text, user_id: text, role: text, created_at: integer, updated_at: integer },
  { by_space: ["space_id"], by_user: ["user_id"] },
);

export const space_invitations = syncedTable(
  {
    space_id: text,
    email: text,
    role: text,
    invited_by: text,
    status: text,
    expires_at: integer,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"], by_email: ["email"] },
);

/**
 * One row at most for each user, as `user_id` is the scope key in the write catalogue. An update
 * of a tracked column also sends the text that the device held before. The empty object stands for
 * no indexes, so that the options come third.
 */
export const settings = syncedTable(
  {
    user_id: text,
    locale: text,
    theme_mode: text,
    default_model_id: text,
    effort_by_model: text,
    cost_tier_by_model: text,
    incognito: integer,
    default_mode: text,
    notification: text,
    dismissed_announcements: text,
    onboarding_step: text,
    created_at: integer,
    updated_at: integer,
  },
  {},
  { trackedColumns: ["effort_by_model", "cost_tier_by_model", "dismissed_announcements"] },
);

export const api_keys = syncedTable(
  {
    space_id: text,
    user_id: text,
    name: text,
    description: text,
    key_encrypted: text,
    expires_at: integer,
    revoked_at: integer,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"] },
);

/**
 * Rows are told apart by `id` alone: two policies for the same tool and scope are two rows.
 */
export const tool_policies = syncedTable(
  {
    space_id: text,
    tool_id: text,
    conditions: text,
    policy: text,
    scope_type: text,
    scope_id: text,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"] },
);

/**
 * A second limit for the same `space_id` and `counter_type` concerns the same row, since these are
 * its scope keys.
 */
export const ai_limits = syncedTable(
  {
    space_id: text,
    counter_type: text,
    threshold: integer,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"] },
);
