import { layerRule } from './layers.ts'
import { styleRule } from './styles.ts'

/** The project's own rules for the linter, in the form of an ESLint plugin. */
export default { meta: { name: 'qorvane' }, rules: { layers: layerRule, styles: styleRule } }
