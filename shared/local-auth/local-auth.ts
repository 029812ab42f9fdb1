import { isRecord, listOf, recordOf } from "../json.ts";
import type { SpaceSummary } from "../types/accounts.ts";

// The identities that are signed in on this device. The daemon and the command-line tool keep the same
// rules, since all three programs share one file. No function here changes what it is given.

export interface UserIdentity {
  id: string;
  type: "user";
  userId: string;
  email: string;
  addedAt: number;
  /** Empty once the account is signed out. */
  token: string;
  /** Absent until a list was written. */
  spaces?: SpaceSummary[];
}

export interface ComputerIdentity {
  id: string;
  type: "computer";
  label: string;
  token: string;
  serverUrl: string;
  addedAt: number;
  spaces?: SpaceSummary[];
}

export type LocalAuthIdentity = UserIdentity | ComputerIdentity;

export interface LocalAuthStore {
  /** Who the command-line tool works as. */
  selectedCliIdentityId: string | null;
  /** The users, then at most one computer. */
  identities: LocalAuthIdentity[];
}

type NewIdentity = (Omit<UserIdentity, "id"> | Omit<ComputerIdentity, "id">) & { id?: string };

/** The service's prefix, the computer's id and a secret. */
const machineTokenPattern = /^mt_([^.]+)\..+$/;

export function emptyStore(): LocalAuthStore {
  return { selectedCliIdentityId: null, identities: [] };
}

export function computerIdFromToken(token: unknown): string | null {
  return typeof token === "string" ? (machineTokenPattern.exec(token)?.[1] ?? null) : null;
}

export function identityId(type: LocalAuthIdentity["type"], rawId?: string | null): string {
  if (!rawId) throw new Error("identityId requires raw id");
  return `${type}:${rawId}`;
}

/** A user keeps every member, also those that only another program knows. */
export function normalizeStore(value: unknown): LocalAuthStore {
  const stored = recordOf(value);
  const candidates = listOf(stored.identities)
    .filter(isRecord)
    .filter(({ id }) => typeof id === "string");
  const users = candidates.filter(({ type }) => type === "user") as unknown as UserIdentity[];
  const computers = candidates.filter(({ type }) => type === "computer").flatMap(readComputer);
  const identities = computers.length > 0 ? [...users, computers.reduce(newer)] : users;
  const selected = identities.find(({ id }) => id === stored.selectedCliIdentityId);
  return { selectedCliIdentityId: selected?.id ?? null, identities };
}

/** A user that was there moves to the end; a computer takes the place of any other. */
export function upsertIdentity(
  store: LocalAuthStore,
  identity: NewIdentity,
  { selectForCli = false } = {},
): LocalAuthStore {
  const { selectedCliIdentityId, identities } = normalizeStore(store);
  const rawId = identity.type === "user" ? identity.userId : computerIdFromToken(identity.token);
  const { id = identityId(identity.type, rawId), ...members } = identity;
  const isReplaced = (other: LocalAuthIdentity) =>
    other.id === id || (identity.type === "computer" && other.type === "computer");
  return normalizeStore({
    selectedCliIdentityId: selectForCli ? id : selectedCliIdentityId,
    identities: [...identities.filter((other) => !isReplaced(other)), { id, ...members }],
  });
}

export function removeIdentity(store: LocalAuthStore, id: string): LocalAuthStore {
  const normal = normalizeStore(store);
  const identities = normal.identities.filter((identity) => identity.id !== id);
  return normalizeStore({ ...normal, identities });
}

export function selectCliIdentity(store: LocalAuthStore, id: string): LocalAuthStore {
  const { identities } = normalizeStore(store);
  if (!identities.some((identity) => identity.id === id)) {
    throw new Error(`Unknown local auth identity: ${id}`);
  }
  return { selectedCliIdentityId: id, identities };
}

export function selectedCliIdentity(store: LocalAuthStore): LocalAuthIdentity | null {
  return store.identities.find(({ id }) => id === store.selectedCliIdentityId) ?? null;
}

export function userIdentities(store: LocalAuthStore): UserIdentity[] {
  return store.identities.filter((identity) => identity.type === "user");
}

export function computerIdentities(store: LocalAuthStore): ComputerIdentity[] {
  return store.identities.filter((identity) => identity.type === "computer");
}

function readComputer(stored: Record<string, unknown>): ComputerIdentity[] {
  const { label, token, serverUrl, addedAt, spaces } = stored;
  const computerId = computerIdFromToken(token);
  if (!computerId || typeof token !== "string" || typeof addedAt !== "number") return [];
  if (typeof label !== "string" || typeof serverUrl !== "string") return [];
  const id = identityId("computer", computerId);
  const known = Array.isArray(spaces) && { spaces };
  return [{ id, type: "computer", label, token, serverUrl, addedAt, ...known }];
}

function newer(kept: ComputerIdentity, later: ComputerIdentity): ComputerIdentity {
  const isNewer =
    later.addedAt === kept.addedAt ? later.id > kept.id : later.addedAt > kept.addedAt;
  return isNewer ? later : kept;
}
