import { cloneElement, Component } from "react";
import type { HTMLAttributes, ReactElement, ReactNode } from "react";
import { afterPaint } from "./after-paint.ts";
import { openLayers } from "./overlay-layers.ts";

type Place = ReactElement<HTMLAttributes<HTMLElement>>;

interface State {
  shown: Place;
  /** What stood here before. */
  left?: Place | undefined;
}

/**
 * Shows an element. When one with another key takes its place, the old one stays in the page, inert, until the new one
 * has been painted: to take down a long one takes longer than to draw a short one. Styles have to hide what is inert.
 */
export class KeptUntilPainted extends Component<{ children: Place }, State> {
  override state: State = { shown: this.props.children };
  #cancel: (() => void) | undefined;

  static getDerivedStateFromProps(
    { children }: { children: Place },
    { shown, left = shown }: State,
  ): State {
    // A dialog may belong to it, which would keep the focus.
    const goesAtOnce = openLayers().length > 0;
    // Who comes back so soon finds the old one where it was: to move it would load its frames anew.
    const isShown = children.key === left.key;
    return { shown: children, left: isShown || goesAtOnce ? undefined : left };
  }

  override componentDidUpdate(): void {
    if (!this.state.left || this.#cancel) return;
    this.#cancel = afterPaint(() => {
      this.#cancel = undefined;
      this.setState({ left: undefined });
    });
  }

  override componentWillUnmount(): void {
    this.#cancel?.();
  }

  override render(): ReactNode {
    const { shown, left } = this.state;
    return [left && cloneElement(left, { inert: true }), shown];
  }
}
