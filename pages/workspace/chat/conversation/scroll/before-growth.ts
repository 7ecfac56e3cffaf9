import { Component } from "react";

interface BeforeGrowthProps {
  chatId: string;
  /** How many turns are drawn. */
  drawn: number;
  hold: () => void;
}

/** Calls `hold` when more turns of the same chat are about to come in, while all others still stand where they were. */
export class BeforeGrowth extends Component<BeforeGrowthProps> {
  override getSnapshotBeforeUpdate({ chatId, drawn }: BeforeGrowthProps): null {
    const { props } = this;
    if (chatId === props.chatId && drawn < props.drawn) props.hold();
    return null;
  }

  /** Without it React calls neither. */
  override componentDidUpdate(): void {}

  override render(): null {
    return null;
  }
}
