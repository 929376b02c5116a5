// Why something did not work; read aloud as soon as it appears.
export function Failure({ text }: { text: string }) {
  return text ? (
    <p className="failure" role="alert">
      {text}
    </p>
  ) : null;
}
