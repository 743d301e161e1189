import type { ReactNode } from "react";
import { ListRow, ListTile } from "../../../ui/ListRow";

interface IntegrationRowProps {
  icon: ReactNode;
  title: ReactNode;
  subtitle: string;
  disabled?: boolean;
  onClick: () => void;
}

/** One application in the list of integrations. `icon` is 36 px wide and high. */
export function IntegrationRow({ icon, title, subtitle, disabled, onClick }: IntegrationRowProps) {
  return (
    <ListRow
      tile={<ListTile className="overflow-hidden">{icon}</ListTile>}
      name={title}
      more={subtitle}
      disabled={disabled}
      onSelect={onClick}
    />
  );
}
