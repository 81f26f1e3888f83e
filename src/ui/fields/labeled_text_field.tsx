import styles from './playlist_form_field.module.css'
import { TextField, type TextFieldProps } from './text_field.tsx'

export function LabeledTextField(field: TextFieldProps) {
  return (
    <div>
      <div className={styles.label}>{field.label}</div>
      <TextField {...field} />
    </div>
  )
}
