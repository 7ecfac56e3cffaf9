import { Icon } from "../../kit/icons/icon.tsx";
import { markOfApp } from "./app-marks.ts";

interface ComputerAppIconProps {
  name: string;
  /** The application's own. */
  icon?: string | undefined;
  size?: number;
}

export function ComputerAppIcon({ name, icon, size = 14 }: ComputerAppIconProps) {
  const mark = icon ? { image: icon } : markOfApp(name);
  if (!mark) return <Icon name="window" />;
  return (
    <img
      className="brand-icon"
      src={mark.image}
      width={size}
      height={size}
      alt=""
      data-monochrome={mark.monochrome}
    />
  );
}
