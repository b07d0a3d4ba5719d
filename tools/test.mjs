// `npm test`: everything that proves the application, on a machine that has only Node.js and git.
import { runTool, setUpPackages } from "./packages.mjs";

setUpPackages();
runTool("test");
