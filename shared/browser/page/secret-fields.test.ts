// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { secretOf } from "./secret-fields.ts";

test.each([
  ['type="password" autocomplete="cc-csc"', "cc-csc"],
  ['type="password" name="cvv"', "cc-csc"],
  ['autocomplete="section-a new-password"', "password"],
  ['name="password"', "password"],
  ['id="user_email_password" name="user[password_confirmation]"', "password"],
  ['type="tel" name="j_passwd"', "password"],
  ['name="password-reset-email"', null],
  ['id="password-reset" name="password_reset[email]"', null],
  ['type="checkbox" name="show-password"', null],
  ['type="tel" name="passwordless-phone"', null],
  ['type="password" autocomplete="one-time-code"', "otp"],
  ['type="password" name="f7" aria-label="smsTAN"', "otp"],
  ['name="surname" placeholder="Tan"', null],
  ['type="password" name="passwort" placeholder="Or a one-time code"', "password"],
  ['name="neues_kennwort"', "password"],
  ['name="one-time-donation"', null],
  ['autocomplete="cc-number"', null],
])("a field with %s is for: %s", (attributes, secret) => {
  document.body.innerHTML = `<input ${attributes}>`;
  expect(secretOf(document.querySelector("input") as Element)).toBe(secret);
});

test("a long text is no password, whatever its name", () => {
  document.body.innerHTML = '<textarea name="resenha" autocomplete="new-password"></textarea>';
  expect(secretOf(document.querySelector("textarea") as Element)).toBeNull();
});

test("the label of a field can say that it is for a code", () => {
  document.body.innerHTML = '<input type="password" name="f7">';
  const field = document.querySelector("input") as Element;
  expect(secretOf(field, "Verification code")).toBe("otp");
});

test("a password stays one while the page shows it", () => {
  document.body.innerHTML = '<input type="password">';
  const field = document.querySelector("input") as HTMLInputElement;
  const shown = [secretOf(field)];
  field.type = "text";
  expect([...shown, secretOf(field)]).toEqual(["password", "password"]);
});
