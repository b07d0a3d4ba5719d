import type { ComponentProps } from "react";

interface Props extends Omit<ComponentProps<"form">, "onSubmit"> {
  onSubmit?: (() => void) | undefined;
}

/** The element of a dialog or drawer: a form when there is something to send. */
export function LayerBody({ onSubmit, ...rest }: Props) {
  if (!onSubmit) return <div {...(rest as ComponentProps<"div">)} />;
  return (
    <form
      {...rest}
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        // React hands a layer's events on to the form in whose code the layer stands.
        event.stopPropagation();
        onSubmit();
      }}
    />
  );
}
