import { useAtom } from "../../stores/sharedStore";
import { ConfirmDialog } from "../../ui/ConfirmDialog";
import { entryQuestionAtom } from "./enterMeeting";

export function EntryQuestion() {
  const [question, setQuestion] = useAtom(entryQuestionAtom);
  return question && <ConfirmDialog config={question} onClose={() => setQuestion(null)} />;
}
