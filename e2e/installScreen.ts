import { BROWSER, installSystemPackages, TEST_PACKAGES } from "../tools/systemPackages.js";

/** Installs the browser and the screen without which a journey would wait for ever. */
export default function installScreen(): void {
  installSystemPackages([BROWSER, ...TEST_PACKAGES]);
}
