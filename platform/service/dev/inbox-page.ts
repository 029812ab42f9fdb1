import { html } from "hono/html";
import type { SentCode } from "../auth/sign-in-codes.ts";
import { plainPage } from "../plain-page.ts";

export function inboxPage(codes: SentCode[]) {
  if (codes.length === 0) return plainPage("Inbox", html`<p>No sign-in code was sent yet.</p>`);
  const rows = codes.map(({ email, code, sentAt }) => {
    const time = new Date(sentAt).toLocaleTimeString();
    return html`<tr><td>${email}</td><td>${code}</td><td>${time}</td></tr>`;
  });
  return plainPage(
    "Inbox",
    html`<p>The sign-in codes that a real service would send by mail.</p>
      <table><tr><th>To</th><th>Code</th><th>Sent</th></tr>${rows}</table>`,
  );
}
