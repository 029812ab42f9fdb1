/**
 * Which secret a field is for, also while the page shows it. Documents run this from its own text, beside the scripts of
 * the site, so it uses nothing of this file.
 */
export function secretOf(field: Element): "password" | "code" | null {
  const world = globalThis as { secretFields?: WeakSet<Element> };
  world.secretFields ??= new WeakSet();
  const { id, name, type } = field as HTMLInputElement;
  const purpose = field.getAttribute("autocomplete") ?? "";
  if (/one-time-code/i.test(purpose)) return "code";
  // What follows says more: "password-reset-email" is for an address.
  const password = /passw(or)?d(?!.*(mail|name|hint|length|reset))/i;
  const isNamed =
    /^(text|tel|number|textarea)$/.test(type) && [id, name].some((each) => password.test(each));
  if (type === "password" || /password/i.test(purpose) || isNamed) world.secretFields.add(field);
  return world.secretFields.has(field) ? "password" : null;
}
