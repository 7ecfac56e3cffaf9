import { Component } from "react";
import type { ErrorInfo, ReactNode } from "react";
import { useTranslation } from "../../store/language.tsx";
import { ScreenTitle } from "./screen-title.tsx";

interface RenderErrorScreenProps {
  /** Where the user is: somewhere else the page is drawn again by itself. */
  resetKey: string;
  onReset: () => void;
  children: ReactNode;
}

interface RenderErrorState {
  resetKey?: string;
  hasFailed: boolean;
}

/** Keeps the page usable when a part of it can't be drawn. */
export class RenderErrorScreen extends Component<RenderErrorScreenProps, RenderErrorState> {
  override state: RenderErrorState = { hasFailed: false };
  #isPartMissing = false;

  static getDerivedStateFromError(): Partial<RenderErrorState> {
    return { hasFailed: true };
  }

  static getDerivedStateFromProps(
    { resetKey }: RenderErrorScreenProps,
    state: RenderErrorState,
  ): RenderErrorState | null {
    return resetKey === state.resetKey ? null : { resetKey, hasFailed: false };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error("[zundra] workspace render failed", error, componentStack ?? null);
  }

  override componentDidMount(): void {
    window.addEventListener("vite:preloadError", this.#missPart);
  }

  override componentWillUnmount(): void {
    window.removeEventListener("vite:preloadError", this.#missPart);
  }

  readonly #missPart = () => {
    this.#isPartMissing = true;
  };

  readonly #retry = () => {
    // A part that once failed to load isn't asked for again, and after an update it has another name.
    if (this.#isPartMissing) {
      location.reload();
      return;
    }
    this.props.onReset();
    this.setState({ hasFailed: false });
  };

  override render(): ReactNode {
    return this.state.hasFailed ? <RenderError onRetry={this.#retry} /> : this.props.children;
  }
}

function RenderError({ onRetry }: { onRetry: () => void }) {
  const { t } = useTranslation();
  return (
    <main className="start-page">
      <div className="title-strip" />
      <section className="start-message" role="alert">
        <ScreenTitle>{t("error.interfaceTitle")}</ScreenTitle>
        <p>{t("error.interfaceBody")}</p>
        <button type="button" className="button primary" onClick={onRetry}>
          {t("error.interfaceRetry")}
        </button>
      </section>
    </main>
  );
}
