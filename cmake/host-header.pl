#!/usr/bin/perl
# Writes the header for hosts: plain C99, with all records, enumerations and exported functions of the library.
#   host-header.pl SOURCES TARGET COMPILER [FLAG ...]
# The compiler's preprocessor reads the public headers below SOURCES and leaves their comments in place. Beside
# the header stand TARGET.headers, what the library includes for the same names, and TARGET.records, the names
# of all records: a test compares their sizes. A function that C can't declare ends the run with a message.
use strict;
use warnings;
use Cwd 'abs_path';
use File::Basename;
require(abs_path(dirname(__FILE__)) . '/setting-texts.pl');

my ($sources, $target, @compiler) = @ARGV;
$target = abs_path(dirname($target)) . '/' . basename($target);
my $beginning = readAll(dirname(__FILE__) . '/host-header.txt');

# The order of the manual: what a host needs first. The other headers follow by name, the platform layer last.
my @first = qw(ElementTree/SxlLib ElementTree/RVOElement ElementTree/RVOElementGroups Jobs/ReadyJobs
               Utilities/Names/RvoCommand Utilities/Names/RvoFeatureType DataManage/RVOElementSurfaceData
               MeasureFeature InfoManage/Job InfoManage/Items InfoManage/ToolParams InfoManage/Definitions ElementTree
               DataManage InputManage MeshData Calibration);

chdir $sources or die "$sources: $!\n";
my @headers = grep { !/\.(x|fields|state)\.h$/ && !m{^Platform/(Class|Accessors|Declare)\.h$} && declares($_) }
    sort { dirname($a) cmp dirname($b) || $a cmp $b } map { chomp; s{^\./}{}r } `find . -name '*.h'`;
writeAll("$target.headers", map { "#include \"$_\"\n" } @headers);
my %texts = settingTexts();
# Comments behind fields without functions, which would stand alone.
my @tables = map { chomp; readAll($_) } `find . -name '*.fields.h' -o -name '*.state.h'`;
my %ofFields = map { $_ => 1 } map { /^[A-Z_]+\(.*\) *(\/\/.*)$/gm } @tables;
my $text = `@compiler -E -CC -I. -x c++ $target.headers`;
die "The preprocessor failed.\n" if $?;

# ---- the preprocessor's output as statements: file, comment above, code, comment behind

my (@statements, %intro);
{
    my ($file, $code, $above, $depth, $fresh, $line) = ('', '', '', 0, 1, 0);
    while ($text =~ /\G(?:\#\ \d+\ "([^"]*)"[^\n]*\n | (\/\/[^\n]*|\/\*.*?\*\/) | ("(?:\\.|[^"\\])*"|'(?:\\.|[^'\\])*')
                        | (\n) | ([{}();]) | ([^\/"'{}();\n]+|.))/gcsx) {
        my ($marker, $comment, $quoted, $newline, $bracket, $rest) = ($1, $2, $3, $4, $5, $6);
        if (defined $marker) {
            $marker =~ s{^\./}{};
            next if $marker eq $file;
            $intro{$file} //= $above if $above =~ /\S/;
            ($file, $above, $fresh) = ($marker, '', 1);
        } elsif ($file !~ /^[A-Z]\w+\//) {
            next;
        } elsif (defined $comment) {
            next if $comment =~ /clang-format/;
            if ($code =~ /\S/) { $code .= $comment }
            elsif (!$fresh && @statements) { $statements[-1]{behind} .= ($statements[-1]{behind} ? "\n" : '') . $comment }
            elsif (!$ofFields{$comment}) { $above .= $comment }
        } elsif (defined $newline) {
            $above .= "\n" if $code !~ /\S/ && $above =~ /\S/ && $above !~ /\n\n$/;
            ($fresh, $code) = (1, $code =~ /\S/ ? "$code\n" : '');
        } else {
            my $part = $quoted // $bracket // $rest;
            $depth++ if $part eq '{' || $part eq '(';
            $depth-- if $part eq '}' || $part eq ')';
            $code .= $part;
            my $isBody = $part eq '}' && $code !~ /^\s*(extern\s+"C"\s*\{|(struct|enum|using|class|union)\b)/ && $code =~ /\)[^(){}]*\{/;
            next unless $depth == 0 && ($part eq ';' || $isBody);
            if ($code =~ /[^\s;]/) {
                $code =~ s/^\s+//;
                if (!$intro{$file} && $above =~ /^\s*(\S.*?\n)\s*?(\n.*)?$/s) { # the header's own comment
                    $intro{$file} = $1;
                    $above = $2 // '' unless $code =~ /^(struct|enum)\b.*\{/s;
                } elsif ($intro{$file}) { # a table that is included again
                    $above =~ s/^\s*\Q$intro{$file}\E//;
                }
                push @statements, {file => $file, above => $above, code => $code, behind => ''};
                $above = '';
            }
            ($code, $fresh) = ('', 0);
        }
    }
}

# ---- types as C knows them

my (%functionTypes, %records, %names, %own, %sameAs);
my %scalar = map { $_ => 1 } qw(z8s z8u z16s z16u z32s z32u z64s z64u z32f z64f zChar zBool zResult void char);
my %small = map { $_ => 1 } qw(z8s z8u z16s z16u bool);

for my $s (@statements) {
    my $code = $s->{code};
    if ($code =~ /^template\s*<class (\w+)>\s*using\s+(\w+)\s*=\s*([\w *]+)\((.*)\);$/s) {
        $functionTypes{$2} = {parameter => $1, result => $3, arguments => $4};
    } elsif ($code =~ /^using\s+(\w+)\s*=\s*([\w *]+?)\s*\((?!\s*\*)(.*)\);$/s) {
        $functionTypes{$1} = {result => $2, arguments => $3};
    } elsif ($code =~ /^struct\s+(\w+)[^{;]*\{.*using Value = (\w+);.*\}/s) {
        my ($name, $value) = ($1, $2);
        $own{$name} = {value => $value, field => $code =~ /\b(z\w+) \w+;\s*\}/ ? $1 : $value};
    } elsif ($code =~ /^struct\s+(\w+)\s*:\s*(\w+)/ && $own{$2}) {
        $own{$1} = $own{$2};
    } elsif ($code =~ /^struct\s+(\w+)\s*\{/) {
        $records{$1} //= $s;
        $names{$1} = 1;
    } elsif ($code =~ /^using\s+(\w+)\s*=\s*(Rvo\w+);$/) {
        $sameAs{$1} = $2;
    } elsif ($code =~ /^(?:enum|struct)\s+(\w+)/) {
        $names{$1} = 1;
    }
}

sub given { # the type of a value that an accessor gives or takes
    my ($type, $taken) = @_;
    $type =~ s/^\s+|\s+$//g;
    return 'const char*' if $type =~ /^(zText\d+|char\[\d+\])$/;
    return 'z32s' if $type =~ /^Count\s*</ || $small{$type};
    return $own{$type}{value} if $own{$type};
    return "const $type*" if $taken && $records{$type} || $taken && $type =~ /^zPoint/;
    return $type;
}

sub plain { # C++ types in a declaration written as C
    my ($code) = @_;
    $code =~ s/\b(Given|Taken)<((?:[^<>]|<[^<>]*>)*)>/given($2, $1 eq 'Taken')/ge;
    $code =~ s/\bstd::type_identity_t<((?:[^<>]|<[^<>]*>)*)>/$1/g;
    $code =~ s/\bCount<[^<>]*>/z32s/g;
    $code =~ s/\b(\w+)\b/$own{$1} ? $own{$1}{field} : $1/ge;
    $code =~ s/\b(__builtin_va_list|std::va_list)\b/va_list/g;
    $code =~ s/\bstd::(\w+_t)\b/$1/g;
    $code =~ s/\bbool\b/z8u/g;
    $code =~ s/\s*&\s*/* /g;
    return $code;
}

# ---- records and enumerations

sub record {
    my ($name) = @_;
    my $s = $records{$name};
    my ($body) = $s->{code} =~ /^struct\s+\w+[^{]*\{(.*)\};?$/s;
    # Names that share a place: C99 knows the first one.
    $body =~ s{union \{(.*?)\};}{$1 =~ s/;[^;]*;.*/;/sr}ges;
    my @lines;
    my ($depth, $member, $newlines) = (0, '', 0);
    while ($body =~ /\G(\/\/[^\n]*|\n|[{}();]|[^\/{}();\n]+|.)/gcs) {
        my $part = $1;
        if ($part =~ m{^//}) {
            next if $part =~ /clang-format|Accessors\.h/ || !@lines && $part eq '//';
            if ($member =~ /\S/) { $member .= " /*" . substr($part, 2) . " */ " }
            elsif (@lines && !$newlines) { $lines[-1] .= " $part" }
            else { push @lines, "    $part" }
            $newlines = 0;
            next;
        }
        if ($part eq "\n") {
            push @lines, '' if $member !~ /\S/ && ++$newlines > 1 && @lines && $lines[-1] =~ /\S/;
            $member .= ' ';
            next;
        }
        $newlines = 0 if $part =~ /\S/;
        $depth++ if $part =~ /[{(]/;
        $depth-- if $part =~ /[})]/;
        $member .= $part;
        my $isFunction = $part eq '}' && $depth == 0 && $member =~ /\)[^(){}]*\{/;
        next unless $depth == 0 && ($part eq ';' || $isFunction);
        $member =~ s/\s+/ /g;
        $member =~ s/^ | $//g;
        if ($isFunction || $member =~ /^(static|using|constexpr|friend|;)/ || $member =~ /\boperator\b/) { $member = ''; next }
        $member =~ s/(\w|\])\s*\{[^{}]*(?:\{[^{}]*\}[^{}]*)*\}/$1/g;      # defaults
        $member =~ s/\s*=\s*(?:\{[^{}]*\}|"[^"]*"|[^,;{}]+)(?=[,;])/ /g;
        $member =~ s/ +([,;])/$1/g;
        $member = plain($member);
        $member =~ s/^(\w+)\[(\w+)\] (\w+);/$1 $3\[$2];/;
        push @lines, "    $member";
        $member = '';
    }
    pop @lines while @lines && $lines[-1] !~ /\S/;
    return join("\n", "struct $name {", @lines, '};') . "\n";
}

sub enumeration {
    my ($code) = @_;
    my ($name, $type, $body) = $code =~ /^enum\s+(?:class\s+)?(\w*)\s*(?::\s*(\w+))?\s*\{(.*)\};$/s or return ();
    return () if $name !~ /^(Rvo|RVO|z)/;
    $body =~ s/^\s*\n|\s+$//g;
    $body =~ s/^ *(?=\S)/    /gm;
    return ("typedef " . ($type || 'z32s') . " $name;\n", "enum { // $name\n$body\n};\n");
}

# ---- what an item's general settings mean for each kind of items: a header for each kind says so

my %meanings;
for my $header (sort glob 'InfoManage/Items/*Item.h') {
    my $rows = readAll($header);
    my ($kinds) = $rows =~ /^\/\/ What the general settings mean for ([^.:]+)/ or next;
    $kinds =~ s/\s*\n\/\/\s*/ /g;
    while ($rows =~ /ItemField (\w+)\s*=\s*ITEM_FIELD\((\w+)\);(?: *\/\/ (.*))?/g) {
        my ($name, $field, $remark) = ($1, $2, $3);
        my $words = lc($name =~ s/(?<=[a-z])(?=[A-Z])/ /gr);
        push @{$meanings{$field}}, "$kinds: $words" . ($remark ? ", $remark" : '');
    }
}
sub meaningOf { # above an item's accessors
    my ($line) = @_;
    return '' unless $line =~ /\bRvoElementItem_(\w+)\(RvoElementItem\* object\)/ && $meanings{$1};
    return join '', "\n", map { wrapped("// $_", '//   ') . "\n" } @{$meanings{$1}};
}

# ---- functions

sub wrapped {
    my ($line, $indent) = @_;
    return $line if length($line) <= 110;
    $indent //= ' ' x (index($line, '(') + 1);
    my ($out, $row) = ('', '');
    for my $word (split /(?<=,) /, $line) {
        if (length("$row $word") > 110 && $row) { $out .= "$row\n"; $row = $indent . $word }
        else { $row = $row eq '' ? $word : "$row $word" }
    }
    return $out . $row;
}

sub remark { # behind a declaration: what users see of the setting, and the code's own comment
    my ($declaration, $behind) = @_;
    my ($name) = $declaration =~ /(\w+)\(/;
    my $text = $behind ? $behind =~ s/\n/ /gr =~ s{ // }{ }gr : '';
    if (my $shown = $texts{$name}) {
        $shown =~ s/: .*// if $text =~ /\b(0 \S|1 \w.*, 2 )/; # it lists the options already
        $text = '' if $text =~ m{^// (mm|percent)$}; # it names the unit, too
        $text = $text ? $text =~ s{^// }{// $shown; }r : "// $shown";
    }
    return $text && " $text" if $text !~ m{^// } || length($declaration =~ s/.*\n//sr) + length($text) < 140;
    return substr($text, 3) =~ s{(.{1,100})(?: |$)}{\n    // $1}gr;
}

my (@typeSystem, %used, %declared, @failed);
sub declare {
    my ($result, $name, $arguments) = @_;
    $arguments =~ s/\s*\/\/[^\n]*//g;
    for ($result, $arguments) {
        s/\s+/ /g;
        s/^ | $//g;
        $_ = plain($_);
    }
    $arguments =~ s/\s*=\s*[^,()]+//g;
    $arguments = 'void' if $arguments eq '';
    my $line = "SXL_API $result $name($arguments);";
    $line =~ s/ +/ /g;
    $line =~ s/\* (\w)/* $1/g;
    push @failed, "$name: $line" if $line =~ /[<>&]|::/;
    $used{$_} = 1 for $line =~ /\b(\w+)\b/g;
    return undef if $declared{$name}++;
    return $line;
}

my (@sections, $section);
for my $s (@statements) {
    my $code = $s->{code};
    my @lines;
    if ($code =~ /^extern\s+"C"\s+__attribute__\s*\(\((?:visibility\("default"\)|dllimport)\)\)\s*(.*);$/s) {
        my $rest = $1 =~ s/\s*__attribute__\s*\(\(.*//sr;
        if ($rest =~ /^(\w+)(?:<(\w+)>)?\s+(\w[\w\s,]*)$/s && $functionTypes{$1}) {
            my ($type, $parameter, $list) = ($functionTypes{$1}, $2, $3);
            my $arguments = $type->{arguments};
            $arguments =~ s/\b$type->{parameter}\b/$parameter/g if $parameter;
            @lines = map { declare($type->{result}, $_, $arguments) } grep { $_ } split /[\s,]+/, $list =~ s{//[^\n]*}{}gr;
        } elsif ($rest !~ /\(/) {
            push @typeSystem, "SXL_API " . plain($rest =~ s/\s+/ /gr) . ";";
            next;
        } elsif ($rest =~ /^(.*?)(\w+)\s*\((.*)\)$/s) {
            my $line = declare($1, $2, $3);
            if ($line && $line =~ /\b(xx\w+_Register|\w+_VRelease)\(/) { push @typeSystem, $line; next }
            @lines = ($line);
        }
    } else {
        next;
    }
    @lines = grep { defined } @lines or next;
    if (!$section || $section->{file} ne $s->{file}) {
        $section = {file => $s->{file}, text => '', place => scalar @sections};
        push @sections, $section;
    }
    my $above = $s->{above} =~ s/^\n+//r =~ s/\n{3,}/\n\n/gr;
    $above =~ s{// ---- [^\n]*\n\s*(?=// ---- )}{}g; # headings of nothing
    $section->{text} .= "\n" if $above =~ /\S/ && $section->{text};
    $section->{text} .= $above;
    my $last = pop @lines;
    $last = meaningOf($last) . wrapped($last);
    $section->{text} .= meaningOf($_) . wrapped($_) . "\n" for @lines;
    $section->{text} .= $last . remark($last, $s->{behind}) . "\n";
}
die "These can't be declared in C:\n", map { "  $_\n" } @failed if @failed;

# ---- everything that the functions name, in the order of its first use by others

my (@types, %done, $recorded);
sub need {
    my ($name) = @_;
    $name = $sameAs{$name} if $sameAs{$name};
    return if $done{$name}++ || !$records{$name};
    my $made = record($name);
    need($_) for grep { $records{$sameAs{$_} // $_} } $made =~ /^\s+(?:const )?(\w+) (?!\*)/gm;
    push @types, {name => $name, text => $made, above => $records{$name}{above}};
}

my (@enums, %isEnum);
for my $s (@statements) {
    next unless $s->{code} =~ /^enum\s+(\w+)/ && !$isEnum{$1};
    my ($type, $values) = enumeration($s->{code}) or next;
    $isEnum{$1} = $type;
    push @enums, {file => $s->{file}, text => intro($s->{above}) . $values};
}
# Records of public headers count without being named: arrays and lists hold them.
my %wanted; # and where they stand
for my $s (@statements) {
    $wanted{$1} = $s if $s->{code} =~ /^struct\s+(\w+)\s*\{/ && ($used{$1} || isForHosts($s->{file}) && isPlain($s->{code}));
}
my @aliases;
for my $s (@statements) {
    push @aliases, "typedef " . plain("$2 (*$1)($3)" =~ s/\s+/ /gr) . ";\n"
        if $s->{code} =~ /^using\s+((?:Rvo|RVO|z)\w+)\s*=\s*(.*?)\s*\(\*\)\((.*)\);$/s;
}

# Each header's functions, before them the records that they need, behind them the names for their numbers.
my (%place, %of);
for (@sections) {
    $place{title($_)} //= $_->{place};
    push @{$of{title($_)}{functions}}, $_;
}
my $out = '';
my @late; # they stand for others, which have to come first
for (@enums) {
    if ($_->{text} =~ /= Rvo\w+_/) { push @late, $_ }
    else { push @{$of{title($_)}{enums}}, $_ }
}
push @{$of{title($wanted{$_})}{records}}, $_ for sort { $wanted{$a}{code} cmp $wanted{$b}{code} } keys %wanted;
for my $title (sort { rank($a) <=> rank($b) || ($place{$a} // 9999) <=> ($place{$b} // 9999) || $a cmp $b } keys %of) {
    my $part = $of{$title};
    my @functions = map { $_->{text} } sort { $a->{file} =~ /\.\w+\./ <=> $b->{file} =~ /\.\w+\./ } @{$part->{functions}};
    my $code = join('', @functions) =~ s/\/\/[^\n]*//gr;
    @types = ();
    need($_) for grep { $records{$sameAs{$_} // $_} } $code =~ /\b(\w+)\b(?! *\*)/g;
    need($_) for @{$part->{records}};
    my $text = join('', map { "\n" . intro($_->{above}) . $_->{text} } @types);
    $text .= "\n$_" for @functions;
    $text .= "\n$_->{text}" for @{$part->{enums}};
    $recorded .= join('', map { "RECORD($_->{name})\n" } @types);
    my $intro = intro($intro{"$title.h"}, "\n");
    $intro = '' if index($text, $intro) == 0; # it is that of the first record, too
    $out .= "\n\n// ======== $title\n$intro$text" if $text;
}
$out .= "\n$_->{text}" for @late;
$out .= "\n\n// ======== the records of the classes, and what registers them\n\n";
$out .= join("\n", map { wrapped($_) } @typeSystem) . "\n\n#ifdef __cplusplus\n}\n#endif\n#endif\n";

my %named = map { $_ => 1 } join('', @aliases, $out =~ s/\/\/[^\n]*//gr) =~ /\b(\w+)\b/g;
$named{$_} = 1 for grep { $records{$_} } values %sameAs;
my $objects = "\n// ---- objects: a host holds their addresses\n\n";
$objects .= "typedef struct $_ $_;\n" for sort grep { $named{$_} && !$isEnum{$_} } keys %names;
$objects .= "typedef struct $sameAs{$_} $_;\n" for sort grep { $named{$_} || $records{$sameAs{$_}} } keys %sameAs;
$objects .= $_ for map { $isEnum{$_} } sort keys %isEnum;
$out = $beginning . $objects . "\n" . join('', @aliases) . $out;
# Headers are sections here. Of other files, hosts have the examples alone.
my %sections = map { basename($_) => 1 } keys %of;
$out =~ s/\b(\w+)\.h\b/$sections{$1} ? $1 : $&/ge;
my @missing = grep { !m{^(examples/|std\w+\.h$)} || m{/} && !-e "../$_" } $out =~ m{([\w/*.]+\.(?:h|c|cpp))\b}g;
die "Comments of public headers name files that hosts don't have: @missing\n" if @missing;
writeAll($target, $out =~ s/\n{4,}/\n\n\n/gr);
writeAll("$target.records", $recorded);

sub isPlain { # nothing that C doesn't know
    return $_[0] =~ /^struct\s+(Rvo|RVO|z)\w+\s*\{/ && $_[0] !~ /[<>&]|\bstd::|\bOwned\b|^\s*~|\bBuffer\b/m;
}

sub intro { # the last paragraph of the comments above something
    my ($above, $before) = @_;
    return '' if ($above // '') !~ /\S/;
    return ($before // '') . ($above =~ s/\s+$//r =~ s/^.*\n\s*\n//sr =~ s/^\s+//r =~ s/(?<=.)$/\n/r);
}

sub title { # of a section: its header without the tables that it includes
    return $_[0]{file} =~ s/\..*//r;
}

sub rank {
    my ($title) = @_;
    return 1000 if $title =~ /^Platform/;
    for (0 .. $#first) { return $_ if $title =~ /^\Q$first[$_]\E(\/|$)/ }
    return 100;
}

sub declares { # what hosts use, by itself or through a macro of the tool parameters
    my $text = readAll($_[0]);
    return $text =~ /\bSXL_(API|CLASS)\b|\bTOOL_PARAMS|^enum Rvo/m || isForHosts($_[0]) && $text =~ /^struct Rvo\w+ \{/m;
}

sub isForHosts { # headers with a given name, and not the halves of them that the library keeps
    return $_[0] =~ m{/(Rv|RVO)[^/]*$|^Platform/zBase} && $_[0] !~ /\.x\.h$/;
}

sub readAll {
    my ($path) = @_;
    open my $in, '<', $path or die "$path: $!\n";
    local $/;
    return scalar <$in>;
}

sub writeAll { # what hasn't changed keeps its date, and nothing is built anew for it
    my ($path, @lines) = @_;
    return if -e $path && readAll($path) eq join '', @lines;
    open my $out, '>', $path or die "$path: $!\n";
    print $out @lines;
    close $out or die "$path: $!\n";
}
