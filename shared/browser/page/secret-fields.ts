/**
 * Which secret a field is for, also while the page shows it. Documents run this from its own text, beside the scripts of
 * the site, so it uses nothing of this file. To read the labels of all fields takes long: they are for whoever knows them.
 */
export function secretOf(field: Element, label = ""): "password" | "otp" | "cc-csc" | null {
  const world = globalThis as { secretFields?: WeakSet<Element> };
  world.secretFields ??= new WeakSet();
  const { id, name, type } = field as HTMLInputElement;
  const purpose = (field.getAttribute("autocomplete") ?? "").toLowerCase();
  // What follows says more: "password-reset-email" is for an address.
  const password =
    /(passw(or)?d|passwort|kennwort|wachtwoord|contrase[nñ]a|mot.?de.?passe|senha|l[oö]senord|adgangskode|salasana|пароль)(?!.*(mail|name|hint|length|reset|less))/i;
  const isNamed = [id, name].some((each) => password.test(each));
  const isHidden = type === "password";

  // Beside a password there may be a word on how to do without it.
  const beside = isNamed
    ? []
    : ["placeholder", "aria-label"].map((each) => field.getAttribute(each));
  const words = [name, id, ...beside, isNamed ? "" : label]
    .join(" ")
    .replace(/([a-z])([A-Z])/g, "$1 $2")
    .replace(/_/g, " ")
    .toLowerCase();
  const mayBeCode = !/password/.test(purpose) && /^(text|tel|number|password)$/.test(type);
  const says = (pattern: RegExp) => mayBeCode && pattern.test(words);
  if (/cc-csc/.test(purpose) || says(/\b(cvc|cvv|csc)\b|security.?code/)) return "cc-csc";
  const isCode = says(
    /\botp\b|one.?time.?(code|pass|pin|token)|\b2fa\b|verification.?code|authenticat\w+.?code/,
  );
  // Elsewhere this is a name.
  const isOfBank = isHidden && says(/\b(sms|chip|push|photo|[eim])?tan\b/);
  if (/one-time-code/.test(purpose) || isCode || isOfBank) return "otp";

  const isShown = isNamed && /^(text|tel|number)$/.test(type);
  // A long text is none, whatever its name: "resenha" is a review.
  const isDeclared = type !== "textarea" && /password/.test(purpose);
  if (isHidden || isShown || isDeclared) world.secretFields.add(field);
  return world.secretFields.has(field) ? "password" : null;
}
