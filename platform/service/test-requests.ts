import type { SpaceSummary } from "#shared/types/accounts.ts";
import type { SentCode } from "./auth/sign-in-codes.ts";

export interface SignedIn {
  user: { id: string; email: string; spaces: SpaceSummary[] };
  session: { token: string };
}

/** Asks a route, such as "POST /spaces", and reads its JSON. */
export async function ask(url: string, route: string, body: object | null = null, token = "") {
  const [method, path] = route.split(" ");
  const answer = await fetch(url + path, {
    method,
    headers: { Accept: "application/json", ...(token && { Authorization: `Bearer ${token}` }) },
    body: body instanceof FormData ? body : body && JSON.stringify(body),
  });
  return { status: answer.status, body: await answer.json() };
}

/** Has a code sent to an address, and reads it in the inbox. */
export async function requestCode(url: string, email: string): Promise<string> {
  await ask(url, "POST /auth/send-code", { email });
  const inbox: SentCode[] = (await ask(url, "GET /dev/inbox")).body;
  return inbox.find((sent) => sent.email === email)?.code ?? "";
}

export async function signInByCode(url: string, email: string): Promise<SignedIn> {
  const otp = await requestCode(url, email);
  const { status, body } = await ask(url, "POST /auth/sign-in/email-otp", { email, otp });
  if (status !== 200) throw new Error(`${email} could not sign in: ${body.error}`);
  return body;
}
