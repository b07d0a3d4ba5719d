// `npm start`: runs the application as its users see it.
import { buildIsFresh, runTool, setUpPackages } from "./packages.mjs";

setUpPackages();
if (!buildIsFresh()) runTool("setUp");
process.env.NODE_ENV = "production";
await import("../build/main/main.js");
