import { textOf } from "../../json.ts";
import { readJson } from "../ground/storage/read-json.ts";
import type { RuntimeStorage } from "../ground/storage/runtime-storage.ts";
import type { ProfileUser } from "./auth/auth-client.ts";

export type LastActiveSession = { type: "user"; userId: string } | { type: "computer" };

/** A window's own. */
const userKey = "session_user";
/** Shared by all windows, so that a new one opens as the identity that was entered last. */
const lastActiveKey = "last_active_session";

/** What a page remembers of its session for its next start. What cannot be read counts as absent. */
export class StoredSession {
  constructor(private readonly storage: RuntimeStorage) {}

  readUser(): ProfileUser | null {
    const { id, email, image } = readJson(this.storage, userKey) ?? {};
    const userId = textOf(id);
    return userId ? { id: userId, email: textOf(email), image: textOf(image) } : null;
  }

  writeUser(user: ProfileUser | null) {
    this.write(userKey, user);
  }

  /** Whether this window has gone on as the device's computer, whoever else is signed in. */
  get isComputer(): boolean {
    return readJson(this.storage, userKey)?.type === "computer";
  }

  writeComputer() {
    this.write(userKey, { type: "computer" });
  }

  readLastActive(): LastActiveSession | null {
    const stored = readJson(this.storage, lastActiveKey);
    if (stored?.type === "computer") return { type: "computer" };
    const userId = textOf(stored?.userId);
    return stored?.type === "user" && userId ? { type: "user", userId } : null;
  }

  writeLastActive(session: LastActiveSession | null) {
    this.write(lastActiveKey, session);
  }

  private write(key: string, value: object | null) {
    if (value) this.storage.set(key, JSON.stringify(value));
    else this.storage.remove(key);
  }
}
