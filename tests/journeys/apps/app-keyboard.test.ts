import { DesktopKeyboard } from "../../helpers/desktop-keyboard.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { startWithApp } from "../../helpers/page/sample-app.ts";
import { button, editorOf, messageBox, send, textIn } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey(
  "what is typed goes where the user works, in the app or in the client",
  async ({ desktop, expect }) => {
    const { page, app } = await startWithApp(desktop);
    const field = app.getByRole("textbox");
    await send(page, "[mock:approval]");
    const box = messageBox(page);
    const keyboard = await DesktopKeyboard.of(desktop);

    // Whatever the app does, only a press brings the keyboard there.
    await app.evaluate(() => {
      setInterval(() => document.querySelector("input")?.focus(), 50);
    });
    await editorOf(box).click();
    await keyboard.type("to the ");
    await new Promise((resolve) => setTimeout(resolve, 100));
    await keyboard.type("agent");
    await expect.poll(() => textIn(box)).toBe("to the agent");
    await field.click();
    await keyboard.type("to the ");
    // Who answers the agent writes on where they were.
    await button(page, "Cancel").click();
    await button(page, "Cancel").waitFor({ state: "detached" });
    await keyboard.type("app");
    await expect.poll(() => field.inputValue()).toBe("to the app");

    // What a key opens gets the keyboard, and gives it back to the app.
    const panels = await panelsOf(page);
    const search = panels.getByRole("dialog").getByRole("combobox");
    await keyboard.press("Control+k");
    await keyboard.type("vault");
    await expect.poll(() => search.inputValue()).toBe("vault");
    await keyboard.press("Escape");
    await search.waitFor({ state: "detached" });
    await expect.poll(() => app.evaluate(() => document.hasFocus())).toBe(true);
    await keyboard.type(" as ");
    await expect.poll(() => field.inputValue()).toBe("to the app as ");
    await keyboard.press("Control+e");
    await keyboard.type("before");
    await expect.poll(() => field.inputValue()).toBe("to the app as before");
    expect(await textIn(box)).toBe("to the agent");

    // The way through the window leads into the app, past its tab and the bar above it.
    await editorOf(box).click();
    for (let step = 0; step < 3; step++) await keyboard.press("F6");
    await expect.poll(() => app.evaluate(() => document.hasFocus())).toBe(true);
    await keyboard.type("!");
    await expect.poll(() => field.inputValue()).toBe("to the app as before!");

    // A panel that leaves the keyboard to the app closes when the user presses Escape, or writes on.
    await button(page, "Publish").click();
    await panels.getByRole("button", { name: "Publish" }).click();
    const sharing = panels.getByText("Public access");
    for (const key of ["Escape", "!"]) {
      await button(page, "Share").click();
      await sharing.waitFor();
      await keyboard.press(key);
      await sharing.waitFor({ state: "detached" });
    }
    await expect.poll(() => field.inputValue()).toBe("to the app as before!!");

    // What a key of the program opens gets the keyboard.
    await keyboard.press("Control+i");
    await expect.poll(() => textIn(box)).toContain("Improve yourself");
    await keyboard.type("learn");
    await expect.poll(() => textIn(box)).toContain("learn");
    expect(await field.inputValue()).toBe("to the app as before!!");
    keyboard.close();
  },
);
