// `npm run pictures`: takes the pictures of the README anew.
import { runVitest } from "./packages.mjs";

await runVitest("vitest.pictures.config.ts");
