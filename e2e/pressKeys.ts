import type { Page } from "playwright-core";

/** Presses the keys, and says of each whether the page leaves it to the browser and the system. */
export async function pressKeys(
  page: Page,
  keys: readonly string[],
): Promise<Record<string, "dead" | "lives">> {
  await page.evaluate(() => {
    addEventListener("keydown", ({ key, defaultPrevented }) => {
      if (["Control", "Shift", "Meta"].includes(key)) return;
      document.body.dataset.pressed = defaultPrevented ? "dead" : "lives";
    });
  });
  const fates: Record<string, "dead" | "lives"> = {};
  for (const each of keys) {
    await page.keyboard.press(each);
    const pressed = await page.evaluate(() => document.body.dataset.pressed);
    fates[each] = pressed === "lives" ? "lives" : "dead";
  }
  return fates;
}

/** Presses a key while an input method still holds a word that isn't finished. */
export async function pressWhileComposing(page: Page, key: string): Promise<void> {
  const session = await page.context().newCDPSession(page);
  const hold = (text: string) =>
    session.send("Input.imeSetComposition", { text, selectionStart: 0, selectionEnd: text.length });
  await hold("ta");
  await page.keyboard.press(key);
  await hold("");
  await session.detach();
}
