import { deterministicUuid } from "../../../sync/deterministic-uuid.ts";
import type { SentForm } from "../page-scripts/watch-fields.ts";
import type { SentEntry } from "./sent-entry.ts";
import { siteOf } from "./site-of.ts";

interface SiteUser {
  name: string;
  /** A password that is asked for alone is for something else then, such as a code or a certificate. */
  isSignedIn: boolean;
  /** Where the password was asked for. One that was wrong is asked for there again. */
  passwordField?: string;
}

/** Who has last signed in where. Many forms ask for a password alone. */
export class SiteUsers {
  private readonly users = new Map<string, SiteUser>();
  /** By a hash of site and password, who has last signed in with it. */
  private readonly owners = new Map<string, string>();
  /** By origin. Several sites of one domain may each have users of their own. */
  private readonly signIns = new Map<string, string>();

  note(url: string, name: string | undefined, isSignedIn = false) {
    const key = keyOf(url);
    if (key && name) this.users.set(key, { name, isSignedIn });
  }

  noteSignedIn(url: string) {
    this.note(url, this.at(url)?.name, true);
  }

  /** Whose password a form has sent, if it has any. */
  nameIn({ passwordField, typedName, url, values }: SentForm): string | undefined {
    const ownName = values.username ?? values.email;
    const isNew = values["new-password"] !== undefined;
    const given = ownName ?? typedName;
    const known = this.at(url);
    // Any form may name who is signed in. To do so anew, one gives the name alone.
    const isStill = known?.name === given && known?.isSignedIn && Object.keys(values).length > 1;
    this.note(url, given, isStill);
    const user = this.at(url);
    if (!user || !(isNew || values.password)) return ownName;
    const { isSignedIn, name } = user;
    const isWayIn = !isSignedIn && (user.passwordField ?? passwordField) === passwordField;
    user.passwordField ??= passwordField;
    user.isSignedIn ||= ownName !== undefined;
    if (!given && isNew && values.password) return this.whoStayed(url, name);
    return ownName ?? (isNew || isWayIn ? name : undefined);
  }

  /** Somebody else may have signed in since to another site of the domain, such as another employer's. */
  private whoStayed(url: string, name: string): string {
    const others = [...this.signIns].filter(([origin]) => keyOf(origin) === keyOf(url));
    const own = this.signedInAt(url);
    return own && others.some(([, other]) => other === name) ? own : name;
  }

  /** Who has last given a name and a password at this very site. Other forms name people, too. */
  signedInAt(url: string): string | undefined {
    return this.signIns.get(URL.parse(url)?.origin ?? "");
  }

  noteSignIn(url: string, name: string) {
    this.signIns.set(new URL(url).origin, name);
  }

  noteOwner(entry: SentEntry) {
    const { identifier, kind, oldPassword, origin, values } = entry;
    if (kind !== "login") return;
    const key = deterministicUuid(String(keyOf(origin)), String(oldPassword ?? values.password));
    if (oldPassword) entry.owner = this.owners.get(key);
    else if (identifier) {
      this.owners.set(key, identifier);
      this.noteSignIn(origin, identifier);
    }
  }

  clear() {
    this.users.clear();
    this.owners.clear();
    this.signIns.clear();
  }

  private at(url: string): SiteUser | undefined {
    return this.users.get(keyOf(url) ?? "");
  }
}

function keyOf(url: string): string | null {
  const site = siteOf(url);
  return site && `${site.domain}:${site.port}`;
}
