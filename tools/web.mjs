// `npm run web`: the same page in an ordinary browser.
import { runTool, setUpPackages } from "./packages.mjs";

setUpPackages();
runTool("web", process.argv.slice(2));
