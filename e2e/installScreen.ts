export { installTestPackages as default } from "../tools/systemPackages.js";
