/**
 * Apart from `product.ts`, which the settings of the build import too: Node.js can't import a part
 * of a JSON file, and importing all of it would put it into the page.
 */
export { version as PRODUCT_VERSION } from "../package.json";
