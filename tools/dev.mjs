// `npm run dev`: serves the page so that it follows every change, with developer tools.
import { runTool, setUpPackages } from "./packages.mjs";

setUpPackages();
runTool("dev");
