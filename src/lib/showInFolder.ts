import { getTavrinBridge } from "./bridge.js";
import { sentenceText } from "./errorTexts.js";
import { notify } from "./notify.js";

/** Shows a file or folder in the system's file manager, without opening it. */
export async function showInFolder(path: string): Promise<void> {
  await getTavrinBridge()
    ?.showItemInFolder(path)
    .catch((error: unknown) => notify.error(sentenceText(error)));
}
