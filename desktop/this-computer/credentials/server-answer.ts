/** The longest that the local server may take over a change of its settings. */
export const SERVER_ANSWER_MS = 15_000

/** The answer's JSON, or nothing when it is something else. Fails when the answer breaks off. */
export async function readAnswer(response: Response): Promise<unknown> {
  const text = await response.text()
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
