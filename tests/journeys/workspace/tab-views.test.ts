import { button } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey.override({ gallerySections: ["Tabs"] });

journey(
  "a log follows its newest line, unless its reader has scrolled up",
  async ({ gallery, expect }) => {
    const newest = () =>
      gallery.evaluate(() => {
        const times = [...document.querySelectorAll("[data-stream] time")];
        const last = times.at(-1)?.closest("[data-stream]");
        if (!last) return null;
        const scroller = last.closest("[data-app-logs]") as HTMLElement;
        const isInView =
          last.getBoundingClientRect().bottom <= scroller.getBoundingClientRect().bottom;
        return { text: last.lastChild?.textContent, isInView };
      });
    await gallery.getByText("Waiting for output").waitFor();
    await button(gallery, "Write 300 lines").click();
    // From here on the oldest line makes room for the newest.
    await button(gallery, "Write a line").click();
    await expect.poll(newest).toEqual({ text: "Error: no train 301", isInView: true });

    await gallery.locator("[data-app-logs]").hover();
    await gallery.mouse.wheel(0, -200);
    await expect.poll(newest).toMatchObject({ isInView: false });
    await button(gallery, "Write a line").click();
    await expect.poll(newest).toEqual({ text: "GET /trains/302 200", isInView: false });
  },
);

journey("skills are found, opened and deleted on their page", async ({ gallery, expect }) => {
  const search = gallery.getByRole("textbox", { name: "Search skills…" });
  const skill = (name: string) => gallery.getByRole("button", { name });
  const hasKeyboard = () => search.evaluate((field) => field === document.activeElement);

  await gallery.keyboard.press("/");
  expect(await hasKeyboard()).toBe(false);
  await button(gallery, "Active").click();
  await expect.poll(hasKeyboard).toBe(true);
  await gallery.keyboard.type("seat");
  await skill("Write letters").waitFor({ state: "detached" });
  await skill("Book trains").click();
  await gallery.getByRole("log").getByText("open skill: Book trains").waitFor();

  await gallery.keyboard.press("/");
  expect(await hasKeyboard()).toBe(true);
  await search.fill("");
  await search.press("Escape");
  expect(await hasKeyboard()).toBe(false);
  await skill("Write letters").click({ button: "right" });
  await gallery.getByRole("menuitem", { name: "Delete" }).click();
  await skill("Write letters").waitFor({ state: "detached" });
});
