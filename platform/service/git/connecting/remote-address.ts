import querystring from "node:querystring";
import { Refusal } from "../../refusal.ts";

/** For a web server. */
export interface Login {
  username: string;
  token: string;
}

/** Where a repository lies, without what opens it. */
export interface RemoteAddress {
  url: string;
  /** What the address itself held. */
  login: Login | null;
}

/** Nothing in it can be taken for an option, neither here nor on the other machine. */
const sshAddress = /^\w[\w.-]*@\w[\w.-]*:(?!-)[^\s\p{Cc}]+$/u;

/** The same for all repositories of a server, however their addresses are written; empty for what is no address. */
export function serverOf(address: string): string {
  const [, sshHost] = /^\w[\w.-]*@([\w.-]+):/.exec(address) ?? [];
  const url = URL.parse(sshHost ? `ssh://${sshHost}` : address);
  if (url?.protocol !== "ssh:") return url?.origin ?? "";
  return `ssh://${url.hostname.toLowerCase()}:${url.port || 22}`;
}

/** Git knows more kinds of addresses, some of which run a program or read this machine's files. */
export function parseRemoteAddress(text: string): RemoteAddress {
  const address = text.trim();
  if (sshAddress.test(address)) return { url: address, login: null };
  const url = URL.canParse(address) ? new URL(address) : null;
  const isKnown = url && /^(https?|ssh):$/.test(url.protocol) && /^(\w|\[)/.test(url.hostname);
  if (!isKnown || /[\s\p{Cc}]/u.test(address)) {
    throw new Refusal(
      400,
      "This is no address of a repository. It begins with https://, http://, ssh:// or git@.",
    );
  }
  const { username, password } = url;
  url.password = "";
  if (url.protocol === "ssh:") return { url: url.href, login: null };
  url.username = "";
  // A browser's address may name a part of the repository's page.
  url.search = "";
  url.hash = "";
  const login = { username: querystring.unescape(username), token: querystring.unescape(password) };
  return { url: url.href, login: username || password ? login : null };
}
