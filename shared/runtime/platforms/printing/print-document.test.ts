// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { THEME_PALETTES } from "../../../theme/palettes.ts";
import { buildPrintDocument, readThemeVariables } from "./print-document.ts";

const variables = { "--text-primary": "$&red", "--bg-main": "" };

test("wraps a fragment, with the theme and the base styles", () => {
  const page = buildPrintDocument("<p>Hi</p>", variables);
  expect(page).toMatch(/^<!DOCTYPE html>.*padding: 16px.*<body><p>Hi<\/p><\/body><\/html>$/s);
  expect(page).toContain(":root { --text-primary: $&red; }");
  expect(page).not.toContain("<script>");
});

test.each([
  " <!doctype html>",
  "<!-- saved from url=(0016)https://a.test/ -->\n<HTML>",
  '<?xml version="1.0"?>\n<!DOCTYPE html>',
])("leaves a whole document its own looks (%s)", (start) => {
  const page = buildPrintDocument(`${start}<HEAD lang="de"><title>T</title>`, variables);
  expect(page).toMatch(/<HEAD lang="de"><style>:root { --text-primary: \$&red; }.*<title>T/s);
  expect(page).not.toContain("padding: 16px");
});

test("only a document that lays out its own paper may use all of it", () => {
  const slides = "<style>@page { size: 1280px 720px }</style>";
  const printed = [slides, "<h1>Dear neighbours</h1>"].map((html) =>
    buildPrintDocument(html, variables),
  );
  expect(printed.map((page) => page.includes("@page { margin: 0; }"))).toEqual([true, false]);
});

test("prints a whole document that has no head", () => {
  const html = "<html><p>Hi</p></html>";
  expect(buildPrintDocument(html, variables)).toBe(html);
  expect(buildPrintDocument(html, variables, { autoPrint: true })).toContain("print()");
});

test("a document that is printed elsewhere finds what lies beside it", () => {
  const site = { baseUrl: "https://files.test/docs/a.html?t=1&u=2" };
  const page = buildPrintDocument('<img src="b.png">', variables, site);
  const own = '<head><base href="https://own.test/"></head>';
  expect(page).toContain(
    '<head><meta charset="utf-8"><base href="https://files.test/docs/a.html?t=1&amp;u=2">',
  );
  expect(buildPrintDocument(`<html>${own}</html>`, variables, site).match(/<base/g)).toHaveLength(
    1,
  );
});

test("prints in light colours, whatever theme the page shows", () => {
  document.documentElement.style.setProperty("--text-primary", "#ececec");
  document.documentElement.style.setProperty("--radius-md", "7px");
  expect(readThemeVariables()).toMatchObject({
    "--text-primary": THEME_PALETTES.light["--text-primary"],
    "--radius-md": "7px",
  });
  document.documentElement.removeAttribute("style");
});
