// `npm run dev`: the page from a server that follows every change, with developer tools.
import { runTool, setUpPackages } from "./packages.mjs";

setUpPackages();
runTool("dev");
