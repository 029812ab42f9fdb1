/*
 * Changes what others see of a user and of a space, and looks at the result on a second device.
 * For pictures, one helper hands a file to the chooser and another reads the colours of the
 * picture that the page then shows, so a wrong crop or a lost background is noticed. The picture
 * journey has a service of its own because it stops it near the end. The second journey renames a
 * space and then has a plain member try to delete it.
 */
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import type { PickedFile } from "../../helpers/page/pictures.ts";
import { settings } from "../../helpers/page/settings-page.ts";
import { openSpace } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

/** Both pictures are red at their left, and clear at their right. */
const drawing: PickedFile = {
  name: "half.svg",
  mimeType: "image/svg+xml",
  buffer: Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 4 3"><path d="M0 0h2v3H0" fill="red"/></svg>`,
  ),
};

/**
 * Drawn by the page, as a canvas is at hand there. The left 2000 of 4000 columns are red; the rest
 * is not painted and stays clear, which PNG keeps.
 */
async function largePhoto(page: Page): Promise<PickedFile> {
  const dataUrl = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 4000, height: 3000 });
    const context = canvas.getContext("2d");
    if (context) context.fillStyle = "red";
    context?.fillRect(0, 0, 2000, 3000);
    return canvas.toDataURL();
  });
  // A data URL has its type before the comma and the encoded bytes after it.
  const buffer = Buffer.from(dataUrl.split(",")[1] ?? "", "base64");
  return { name: "half.png", mimeType: "image/png", buffer };
}

async function pick(page: Page, row: string, file: PickedFile) {
  // The wait for the chooser has to begin before the press that opens it, or the event could pass
  // unseen.
  const [chooser] = await Promise.all([
    page.waitForEvent("filechooser"),
    page.getByRole("button", { name: row }).click(),
  ]);
  await chooser.setFiles(file);
}

/** The colours of a row's picture at its left and its right, once it has one. */
async function pictureIn(page: Page, row: string): Promise<string> {
  const picture = page.getByRole("button", { name: row }).locator("img");
  await picture.waitFor();
  return picture.evaluate(async (image: HTMLImageElement) => {
    // Until it is decoded, an image may draw as nothing, which would be read as dark.
    await image.decode();
    const canvas = document.createElement("canvas");
    const context = canvas.getContext("2d");
    // Scaled to 100 by 100, so that columns 5 and 95 lie near the edges whatever size the picture
    // has.
    context?.drawImage(image, 0, 0, 100, 100);
    const colourAt = (x: number) => {
      const [red = 0, green = 0] = context?.getImageData(x, 50, 1, 1).data ?? [];
      // A clear pixel reads as 0, 0, 0 and counts as dark. White has much red and much green, and
      // pure red has no green. So "white" at the right means that the clear half has been filled.
      if (red < 200) return "dark";
      return green > 200 ? "white" : "red";
    };
    return `${image.naturalWidth}: ${colourAt(5)}, ${colourAt(95)}`;
  });
}

journey(
  "a part of a photo becomes the user's picture",
  async ({ page, otherPage, ownService, expect }) => {
    const { url } = ownService;
    const { email } = await signIn(page, { url });
    await signIn(otherPage, { url, email });
    const profile = new URL("/ref/settings/profile", url).href;
    await page.goto(profile);
    const dialog = page.getByRole("dialog", { name: "Crop profile picture" });
    const save = () => dialog.getByRole("button", { name: "Save" }).click();

    // Says that it is a JPEG by name and type, but its bytes are plain text, so it fails only when
    // it is read.
    const text = { name: "a.jpg", mimeType: "image/jpeg", buffer: Buffer.from("text") };
    await pick(page, "Profile picture", text);
    await page.getByRole("alert").getByText(`"a.jpg" can't be read as a picture.`).waitFor();

    await pick(page, "Profile picture", drawing);
    await save();
    await dialog.waitFor({ state: "detached" });
    expect(await pictureIn(page, "Profile picture")).toBe("256: red, white");

    await pick(page, "Profile picture", await largePhoto(page));
    await dialog.getByRole("slider", { name: "Zoom" }).fill("2");
    await dialog.getByRole("group", { name: "Part of the picture" }).hover();
    await page.mouse.down();
    // At zoom 2 the crop spans no more than half the photo, 2000 of its 4000 columns. Pulled far
    // to the right, the photo stops with its left edge at the crop's, which leaves red on both
    // sides.
    await page.mouse.move(2000, 400, { steps: 3 });
    await page.mouse.up();
    await save();
    // The former picture stands there until the new one has arrived, so the colours are read until
    // they change.
    await expect.poll(() => pictureIn(page, "Profile picture")).toBe("256: red, red");
    await otherPage.goto(profile);
    await settings(otherPage).locator("img").waitFor();
    expect(await pictureIn(otherPage, "Profile picture")).toBe("256: red, red");

    await pick(page, "Profile picture", drawing);
    await dialog.waitFor();
    // Stopped after the dialog is open, so that it is the upload that fails and not the choice of
    // the file.
    await ownService.stop();
    await save();
    await page.getByRole("alert").getByText("Failed to upload avatar").waitFor();
    // The failed upload leaves the last saved picture in place.
    expect(await pictureIn(page, "Profile picture")).toBe("256: red, red");
  },
);

journey(
  "a space gets a new name, and only an admin deletes it",
  async ({ page, otherPage, expect }) => {
    const { url, spaceId } = await signIn(page);
    // A new address for each run, so that the member brings nothing along from an earlier one.
    const member = `${crypto.randomUUID().slice(0, 13)}@test.example`;
    // Puts the member into the space without an invitation, and before the first sign-in, so that
    // the space is there from the start.
    await ask(url, "POST /dev/spaces", { email: member, spaceId });
    await signIn(otherPage, { email: member });

    await page.goto("/ref/settings/general");
    const name = page.getByRole("textbox", { name: "Space name" });
    const saveButton = page.getByRole("button", { name: "Save", exact: true });
    await name.fill("   ");
    expect(await saveButton.isDisabled()).toBe(true);
    await name.fill("  Work  ");
    await saveButton.press("Enter");
    // Seen on the other device, the name has been through the service. Then the field, too, has to
    // show it without its outer spaces.
    await openSpace(otherPage, "Work").waitFor();
    expect(await name.inputValue()).toBe("Work");
    await page.keyboard.press("Tab");
    const general = page.getByRole("region", { name: "General" });
    const copy = general.getByRole("button", { name: "Copy" });
    // Saving by the keyboard must not lose the place on the page: Tab goes on from the button to
    // the next one.
    await copy.and(page.locator(":focus")).waitFor();

    await otherPage.goto("/ref/settings/danger");
    await otherPage.getByRole("button", { name: "Delete space" }).click();
    // The right name is typed, so the refusal is about the role and not about the confirmation.
    await otherPage.getByRole("dialog").getByRole("textbox").fill("Work");
    await otherPage.keyboard.press("Enter");
    // The message may stand on the page more than once, and a locator that finds several would
    // fail.
    await otherPage.getByText("Only an admin can delete this space.").first().waitFor();
    await openSpace(otherPage, "Work").waitFor();
  },
);
