const yearInSeconds = 31_536_000;

function signedInCookieName(env: string): string {
  return `tovane_${env}_signed_in`;
}

/** Tells the service's public pages whether this browser has a signed-in client. */
export function setSignedInCookie(env: string, signedIn: boolean) {
  const value = signedIn ? "1" : "";
  const maxAge = signedIn ? yearInSeconds : 0;
  const secure = location.protocol === "https:" ? "; Secure" : "";
  // biome-ignore lint/suspicious/noDocumentCookie: the cookie store is missing in some browsers
  document.cookie = `${signedInCookieName(env)}=${value}; Path=/; Max-Age=${maxAge}; SameSite=Lax${secure}`;
}
