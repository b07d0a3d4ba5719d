import mark from "../../../build-resources/icon-256.png";

/** The product's logo, shown beside its name. */
export function ProductMark({ size = 28 }: { size?: number }) {
  return <img src={mark} width={size} height={size} alt="" />;
}
