import { afterAll, expect, test } from "vitest";
import { Answers } from "./answers.ts";

const mebibyte = 1024 * 1024;
const file = new Uint8Array(3 * mebibyte + 7).map((_, index) => index % 251);
const answers = new Answers();

afterAll(() => answers.close());

function answer(start: number, end: number, status = 206) {
  const headers = {
    "Content-Type": "video/webm",
    "Content-Length": String(end - start + 1),
    ...(status === 206 && { "Content-Range": `bytes ${start}-${end}/${file.length}` }),
  };
  return new Response(file.slice(start, end + 1), { status, headers });
}

test("a range that is too long for one piece ends earlier and says so", async () => {
  const start = 1000;
  const cut = await answers.fit(answer(start, file.length - 1), false);
  expect(cut.status).toBe(206);
  expect(cut.headers.get("Content-Range")).toBe(
    `bytes ${start}-${start + mebibyte - 1}/${file.length}`,
  );
  expect(cut.headers.get("Content-Length")).toBe(String(mebibyte));
  const body = Buffer.from(await cut.arrayBuffer());
  expect(body.equals(file.slice(start, start + mebibyte))).toBe(true);

  const short = answer(0, 99);
  expect(await answers.fit(short, false)).toBe(short);
});

test("a whole document comes once from an address that nobody can guess", async () => {
  const redirect = await answers.fit(answer(0, file.length - 1, 200), true);
  const address = redirect.headers.get("Location") ?? "";
  const response = await fetch(address);
  expect(response.headers.get("Content-Type")).toBe("video/webm");
  expect(Buffer.from(await response.arrayBuffer()).equals(file)).toBe(true);
  expect((await fetch(address)).status).toBe(404);
});
