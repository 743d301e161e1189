import { Shield } from "lucide-react";
import { IconButton } from "../../ui/IconButton";

interface SecurityButtonProps {
  isOpen: boolean;
  onClick: () => void;
}

/** Opens and closes the panel with the protections. */
export const SecurityButton = ({ isOpen, onClick }: SecurityButtonProps) => (
  <IconButton label="Security settings" pressed={isOpen} onClick={onClick}>
    <Shield size={16} />
  </IconButton>
);
