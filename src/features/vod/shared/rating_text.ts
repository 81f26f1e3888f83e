/** A provider's rating as it is shown, out of 10: "8,5" and "85" are "8.5". What is no number stays as it is. */
export function formatRatingText(rating: string | null): string | null {
  const text = rating?.trim()
  if (!text) return null
  const value = Number(text.replaceAll(',', '.').split(' ', 1)[0])
  if (Number.isNaN(value)) return text
  const score = Math.min(value > 10 ? value / 10 : value, 10)
  return score < 0.05 ? null : score.toFixed(1)
}
